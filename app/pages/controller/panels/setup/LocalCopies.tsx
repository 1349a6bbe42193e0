/*
 * Shows how much disk space the copies of media take, sets their limit and the VPN mode, and
 * fetches the files of the open rundown. Space and the state of the fetch come from one shared
 * store, the rundown from another; both loaders start on mount. The lower half depends on the
 * rows: without a clip among them there is nothing to fetch or publish, and a sentence says so.
 */
import { type CSSProperties, useEffect } from 'react';
import type { RundownCopies } from '../../../../shared/mediaCopies.ts';
import { titleOf } from '../../../../shared/rundown.ts';
import { typeOf } from '../../model/rundown.ts';
import { TextField } from '../../parts/TextField.tsx';
import { desk } from '../../state/desk.ts';
import { copies } from '../../state/media/copies.ts';
import { readSpace, setSpace } from '../../state/media/copySpace.ts';
import { fetchRundown, followRundown } from '../../state/media/rundownCopies.ts';
import { PublishMedia } from './PublishMedia.tsx';

/**
 * Bytes in one GiB, 1,073,741,824. The limit is held in GiB and the use in bytes, so each
 * comparison needs it.
 */
const GIB = 1024 ** 3;

/** Copies of media on this computer's disk: a show plays on when its sources are slow or away. */
export function LocalCopies() {
  const { space } = copies.use((state) => state);
  const { file, titles, rows } = desk.use((state) => state);
  useEffect(() => {
    void readSpace();
    void followRundown();
  }, []);
  // Nothing is drawn until the space has been read, as every figure below is taken from it.
  if (!space) return null;
  const { limitGiB, vpnMode, usedBytes, fileCount, pendingCleanup } = space;
  // One decimal, dropped when it is zero: 1,610,612,736 bytes give '1.5', and exactly 5 GiB give
  // '5.0' and then '5'.
  const used = (usedBytes / GIB).toFixed(1).replace(/\.0$/, '');
  return (
    <>
      <div className="line">
        <span className="label">Space</span>
        <Gauge part={usedBytes / (limitGiB * GIB)} />
        <small>
          {fileCount.toLocaleString('en-GB')} {fileCount === 1 ? 'file' : 'files'}, {used} of
        </small>
        <TextField
          className="input short"
          label="Most space in GiB"
          value={String(limitGiB)}
          save={(text) => setSpace({ limitGiB: Number(text) })}
        />
        <small>GiB</small>
      </div>
      {pendingCleanup && <small>More than that is in use. It goes as soon as nothing plays from it.</small>}
      <div className="line">
        <span className="label">VPN mode</span>
        <button type="button" className="button" aria-pressed={vpnMode} onClick={() => setSpace({ vpnMode: !vpnMode })}>
          Play the copies
        </button>
        <small>Nobody asks the source, which may be slow, away or newer.</small>
      </div>
      <hr />
      <h3 dir="auto">{file ? titleOf(file, titles) : 'This rundown'}</h3>
      {rows.some((row) => typeOf(row) === 'clip') ? (
        <>
          <Here />
          <PublishMedia />
        </>
      ) : (
        <p>It has no clips, sounds or pictures yet.</p>
      )}
    </>
  );
}

/** All files of the rundown, fetched to this computer. */
function Here() {
  const { rundown: job } = copies.use((state) => state);
  // While this holds, the progress takes the place of the button, so a second fetch can't be
  // started from here. A failed or complete job brings the button back with its outcome beside it,
  // and without a job the button stands alone.
  const isUnderWay = job?.state === 'queued' || job?.state === 'downloading';
  return (
    <div className="line">
      <span className="label">Here</span>
      {job && isUnderWay ? (
        <>
          <Gauge part={job.completed / job.total} isThin />
          <small className="told" dir="auto">
            {progressOf(job)}
          </small>
        </>
      ) : (
        <>
          <button type="button" className="button" onClick={fetchRundown}>
            Fetch all files
          </button>
          {job?.state === 'failed' && <small className="warn">▲ {job.error}</small>}
          {job?.state === 'complete' && (
            <small>{job.total === 1 ? 'The file is here' : `${job.total} files are here`}</small>
          )}
        </>
      )}
    </div>
  );
}

/**
 * Gives '3 of 12, ' and then the current file, or the reason for the pause while playout has
 * priority. Without a current file, the empty default keeps 'undefined' out of the text.
 */
const progressOf = ({ completed, total, current = '', waitsForPlayout }: RundownCopies) =>
  `${completed} of ${total}, ${waitsForPlayout ? 'waits while a clip or music plays' : current}`;

function Gauge({ part, isThin = false }: { part: number; isThin?: boolean }) {
  // The part is capped at 1 because more than the limit can be in use: 12 GiB of 10 make 1.2,
  // drawn as 100%. The cast is needed because CSSProperties doesn't know custom properties such as
  // --part.
  const style = { '--part': `${100 * Math.min(1, part)}%` } as CSSProperties;
  return <span className={`gauge ${isThin ? 'thin' : ''}`} style={style} />;
}
