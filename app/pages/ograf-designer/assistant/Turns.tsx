/*
 * Shows the talk kept in the `talk` store, and what the answers have changed in the drawing. A
 * turn with neither answer nor problem is still being worked on and shows a running clock. Only
 * the last turn lists its layers, and it offers undo as long as the board holds the very document
 * that turn left behind; earlier ones show just their number of steps. Problems that the settings
 * may solve lead there through `openProvider`.
 */
import { useEffect, useRef } from 'react';
import { useNow } from '../../shared/now.ts';
import { Swatch } from '../drawing/Swatch.tsx';
import { board, undo } from '../drawing/state/board.ts';
import { openProvider, provider } from './provider.ts';
import { type Turn, talk } from './talk.ts';

/** What was said, with what it has changed. */
export function Turns() {
  const turns = talk.use((state) => state.turns);
  const success = provider.use((state) => state.success);
  const end = useRef<HTMLDivElement>(null);
  // Follows the talk whenever `turns` is replaced, by a question, its result or a stop. The
  // ticking clock replaces nothing there, so it doesn't pull back somebody who has scrolled up.
  useEffect(() => {
    end.current?.scrollIntoView({ block: 'end' });
  }, [turns]);
  return (
    <div className="talk" role="log">
      {!turns.length && !success && (
        <p className="note">
          Say what the graphic is for and how it looks, in English or Swedish. What is selected limits a change.
        </p>
      )}
      {turns.map((turn, i) => (
        <OneTurn key={i} turn={turn} isLast={i === turns.length - 1} />
      ))}
      {success && <p role="status">{success}</p>}
      <div ref={end} />
    </div>
  );
}

/**
 * `steps` stays 0 for a failure and for an answer without operations, so those turns show no
 * changes.
 */
function OneTurn({ turn, isLast }: { turn: Turn; isLast: boolean }) {
  const { wish, answer, problem, steps } = turn;
  return (
    <>
      <div className="wish">
        {wish.pictures.map((source) => (
          <img key={source} src={source} alt="" />
        ))}
        <p dir="auto">{wish.words}</p>
      </div>
      {answer && <p dir="auto">{answer}</p>}
      {problem && <Trouble problem={problem} />}
      {!answer && !problem && <Working />}
      {steps > 0 && (isLast ? <Changes turn={turn} /> : <Steps steps={steps} />)}
    </>
  );
}

const Steps = ({ steps }: { steps: number }) => <small>{steps === 1 ? '1 change' : `${steps} changes`}</small>;

function Trouble({ problem }: { problem: NonNullable<Turn['problem']> }) {
  // 'retry' needs no settings, and without an action only the words help. The button calls
  // `openProvider` without an argument: given directly as the handler, it would take the click
  // event for a problem.
  const isProviders = problem.action && problem.action !== 'retry';
  return (
    <p className="warn" role="alert">
      ▲ {problem.words}{' '}
      {isProviders && (
        <button type="button" className="link" onClick={() => openProvider()}>
          Provider…
        </button>
      )}
    </p>
  );
}

function Working() {
  // Null once the work has ended; then the present stands in and the clock shows 0:00. The lower
  // limit of 0 covers a `now` that is slightly older than `askedAt`.
  const askedAt = talk.use((state) => state.askedAt);
  const now = useNow();
  return <small role="status">Working on it, {minutes(Math.max(0, now - (askedAt ?? now)))}</small>;
}

/** 7 seconds are 0:07. */
export function minutes(ms: number): string {
  // 67,500 ms are 67 whole seconds, which give 1:07; minutes are not wrapped into hours.
  const seconds = Math.floor(ms / 1000);
  return `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`;
}

/** The layers that were changed, as long as they can be taken back at once. */
function Changes({ turn: { changed, steps, after } }: { turn: Turn }) {
  // Compared by identity with `after` below. Once the board holds another document, `undo` would
  // take back a different step, so the button goes.
  const document = board.use((state) => state.document);
  // Looked up in the present document, not in `after`: a layer renamed since shows its new name,
  // and a deleted one drops out of the list.
  const layers = changed.flatMap(({ id, isNew }) => {
    const layer = document.layers.find((each) => each.id === id);
    return layer ? [{ layer, isNew }] : [];
  });
  return (
    <div className="changes">
      <ul>
        {layers.map(({ layer, isNew }) => (
          <li key={layer.id}>
            <Swatch layer={layer} />
            <b dir="auto">{layer.name}</b>
            <small>
              {[isNew && 'new', isNew && layer.editableField && `field ${layer.fieldName}`].filter(Boolean).join(', ')}
            </small>
          </li>
        ))}
      </ul>
      <div>
        <Steps steps={steps} />
        {document === after && (
          <>
            <button type="button" className="link" onClick={undo}>
              Take them back
            </button>
            <kbd>Ctrl Z</kbd>
          </>
        )}
      </div>
    </div>
  );
}
