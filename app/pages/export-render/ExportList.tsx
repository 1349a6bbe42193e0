/*
 * Draws a row for each film in the store: its name, how far it is or how it ended, and the one
 * action that its status allows. Nothing is kept here but whether a failure's details are open;
 * buttons call into the store or the desktop shell, and the changed film comes back through the
 * subscription.
 */
import { useState } from 'react';
import { isFilmedWhole } from '../../shared/exports.ts';
import { desktop } from '../shared/desktop.ts';
import { useNow } from '../shared/now.ts';
import { clock, timeOfDay } from '../shared/time.ts';
import { useCloseOutside } from '../shared/useCloseOutside.ts';
import { cancelExport, type FilmExport, fetched, films } from './exports.ts';
import { folderText, shortReason } from './film.ts';

/** Every export of this window, in the order in which they are made. */
export function ExportList() {
  const { list } = films.use((state) => state);
  return (
    <ol className="exports" aria-label="Exports">
      {list.map((film) => (
        <li key={film.id} className={isOver(film) ? 'old' : ''}>
          <div>
            <b dir="auto">{film.filename}</b>
            <Course film={film} />
          </div>
          <span className="state">
            <State film={film} />
          </span>
          <Action film={film} />
        </li>
      ))}
      {!list.length && <li className="none">Exports appear here. One is made at a time and takes a few minutes.</li>}
    </ol>
  );
}

/**
 * A failed film is left out, so its row doesn't get the class of those that are done with.
 */
const isOver = ({ status }: FilmExport) => status === 'complete' || status === 'cancelled';

function Course({ film: { status, template, percent, outputFile, error } }: { film: FilmExport }) {
  if (status === 'complete') return <small>{desktop ? folderText(folderOf(outputFile!)) : 'Ready to download'}</small>;
  if (status === 'cancelled') return <small>Nothing was written</small>;
  if (status === 'failed') return <small className="warn">▲ {shortReason(error!)}</small>;
  return <Bar percent={percent} stages={isFilmedWhole(template) ? WHOLE_STAGES : STAGES} />;
}

/**
 * Cuts off the last separator and what follows it, with either kind of slash: C:\films\a.mov gives
 * C:\films.
 */
const folderOf = (file: string) => file.replace(/[\\/][^\\/]*$/, '');

type Stage = [from: number, to: number, name: string];

/** What each part of the percent stands for. */
const STAGES: Stage[] = [
  [8, 15, ''],
  [15, 35, 'In'],
  [35, 70, 'Hold'],
  [70, 85, 'Out'],
  [85, 92, ''],
  [92, 100, 'File'],
];
const WHOLE_STAGES: Stage[] = [
  [8, 92, 'Turn'],
  [92, 100, 'File'],
];

/**
 * Stages lie over the fill at their share of the whole bar: “In” runs from 15 to 35, so it starts
 * at 15% and is 20% wide. The start also serves as the key, so no two stages of a list may share
 * one.
 */
const Bar = ({ percent, stages }: { percent: number; stages: Stage[] }) => (
  <div className="bar" role="progressbar" aria-valuenow={percent} aria-valuemin={0} aria-valuemax={100}>
    <i style={{ width: `${percent}%` }} />
    {stages.map(([from, to, name]) => (
      <span key={from} style={{ left: `${from}%`, width: `${to - from}%` }}>
        {name}
      </span>
    ))}
  </div>
);

function State({ film: { status, isUnwanted, isFollowed, percent, startedAt, endedAt } }: { film: FilmExport }) {
  if (status === 'waiting') return 'Waits its turn';
  if (status === 'running') {
    if (isUnwanted) return 'Cancelling…';
    // Until the server has answered once, the percent is only a starting value, so the time stands
    // alone.
    return (
      <>
        {isFollowed && `${percent} %, `}after <TimeSince at={startedAt!} />
      </>
    );
  }
  const words = { complete: 'Done', cancelled: 'Cancelled', failed: 'Failed' }[status];
  // A film taken over from an earlier window has no end time if it was over before this one could
  // ask.
  return endedAt ? `${words} ${timeOfDay(endedAt)}` : words;
}

/**
 * A component of its own, because a hook can't be called after the early returns in State.
 */
const TimeSince = ({ at }: { at: number }) => clock(Math.floor((useNow() - at) / 1000));

function Action({ film }: { film: FilmExport }) {
  const { id, status, isFollowed, isUnwanted, filename, outputFile, error } = film;
  // A running film can be cancelled once the server has told its progress. The button goes when
  // cancelling begins, and comes back if that request fails, because isUnwanted is then reset.
  if (status === 'waiting' || (status === 'running' && isFollowed && !isUnwanted)) {
    return (
      <button type="button" className="button" onClick={() => cancelExport(id)}>
        Cancel
      </button>
    );
  }
  if (status === 'failed') return <Details reason={error!} />;
  if (status !== 'complete') return null;
  return desktop ? (
    <button type="button" className="button" onClick={() => desktop!.openExportFolder(folderOf(outputFile!))}>
      Open folder
    </button>
  ) : (
    <a className="button" href={`/exports/${encodeURIComponent(filename)}`} download onClick={() => fetched(id)}>
      Download
    </a>
  );
}

function Details({ reason }: { reason: string }) {
  const [isOpen, setOpen] = useState(false);
  useCloseOutside(isOpen, () => setOpen(false));
  return (
    <div>
      <button type="button" className="button" aria-expanded={isOpen} onClick={() => setOpen(!isOpen)}>
        Details
      </button>
      {isOpen && <pre className="sheet">{reason}</pre>}
    </div>
  );
}
