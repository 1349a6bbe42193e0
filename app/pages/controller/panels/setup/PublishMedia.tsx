import { useState } from 'react';
import { connections } from '../../../shared/media/connections.ts';
import { isAsset } from '../../../shared/media/files.ts';
import { hasFiles } from '../../../shared/media/media.ts';
import { publishing, publishMedia } from '../../state/media/publishing.ts';

/** Sends the media of the open rundown to a source that other playout machines reach too. */
export function PublishMedia() {
  const { to, said } = publishing.use((state) => state);
  // A library of another vendor is filled clip by clip, on purpose.
  const targets = connections.use((state) => state.list).filter((each) => hasFiles(each) && !isAsset(each));
  const [chosen, setChosen] = useState<number | null>(null);
  // A folder may be on this computer only.
  const shared = targets.find(({ sourceType }) => sourceType !== 'local_folder');
  const target = targets.find(({ id }) => id === chosen) ?? shared ?? targets[0];
  if (!target) return null;
  return (
    <>
      <div className="line">
        <span className="label">Elsewhere</span>
        <select
          className="input"
          aria-label="Send to"
          value={target.id}
          onChange={(event) => setChosen(Number(event.target.value))}
        >
          {targets.map(({ id, name }) => (
            <option key={id} value={id}>
              {name}
            </option>
          ))}
        </select>
        <button type="button" className="button" disabled={to !== null} onClick={() => publishMedia(target)}>
          Send to shared storage
        </button>
      </div>
      {to && <small>Sending to {to}…</small>}
      {said && said.done > 0 && (
        <small>
          {said.done} {said.done === 1 ? 'file is' : 'files are'} on {said.to}
        </small>
      )}
      {said?.missing.map(({ mediaId, name, reason }) => (
        <small key={`${mediaId} ${name}`} className="warn">
          ▲ {name}: {reason}
        </small>
      ))}
    </>
  );
}
