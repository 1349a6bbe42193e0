import { desktop } from '../../shared/desktop.ts';
import { foot } from '../../shared/notices.ts';
import { NoticeLine } from '../../shared/parts/NoticeLine.tsx';
import { faultOf } from '../model/hindrance.ts';
import { linesIn, titleIn } from '../model/scene.ts';
import { desk, forgetLoss } from '../state/desk.ts';
import { diagnostics, forgetError, openDiagnostics } from '../state/diagnostics.ts';
import { select } from '../state/rundown/selection.ts';

/** One line for everything the operator should know; it stands where it always stands. */
export function Foot() {
  const sheet = desk.use((state) => state.sheet);
  return (
    // a screen reader says what is new in it, and nothing of the rest again
    <footer className="foot" aria-live="polite">
      <Message />
      <LastError />
      <span className="end">Mouse: press and hold. Keys act at once.</span>
      <button type="button" onClick={() => desk.set({ sheet: desk.get().sheet === 'keys' ? null : 'keys' })}>
        <kbd>?</kbd> All keys
      </button>
      {sheet && sheet !== 'setup' && (
        <button type="button" className="link back" onClick={() => desk.set({ sheet: null })}>
          Close
        </button>
      )}
    </footer>
  );
}

/** Beside whatever else is said: it may have cost a picture, and nobody looks into the diagnostics by themselves. */
function LastError() {
  const error = diagnostics.use((state) => state.error);
  if (!error) return null;
  return (
    <>
      <span className="warn" title={error.message}>
        ▲ {error.title}
      </span>
      {desktop && (
        <button type="button" className="link" onClick={openDiagnostics}>
          Open diagnostics
        </button>
      )}
      <button type="button" className="link" onClick={forgetError}>
        Dismiss
      </button>
    </>
  );
}

function Message() {
  const state = desk.use((all) => all);
  const { notice } = foot.use((all) => all);
  const { contact, connected, losses, rows, templates, turn } = state;
  if (!contact) return <span className="warn">▲ The server is away. Trying again.</span>;
  if (!connected && turn !== null && !notice?.problem)
    return <span className="warn">▲ The keys work, but nothing is heard of other controllers. Trying again.</span>;
  const [lost = '', loss] = [...losses].at(-1) ?? [];
  const said = notice ?? loss;
  if (said) return <NoticeLine notice={said} dismiss={notice ? undefined : () => forgetLoss(lost)} />;
  const broken = linesIn(rows).flatMap((line) => (line.kind === 'row' && faultOf(line.row, state) ? [line] : []));
  const [first] = broken;
  if (!first || !templates.size) return null;
  // `Spoken` tells it once, and not again whenever it comes to the fore
  return (
    <>
      <span className="warn" aria-live="off">
        ▲ {broken.length === 1 ? '1 problem' : `${broken.length} problems`}
      </span>
      <span aria-live="off">
        {first.number} {titleIn(state, first.key)}: {faultOf(first.row, state)?.toLowerCase()}
      </span>
      <button type="button" className="link" aria-live="off" onClick={() => select(first.key)}>
        Go to row
      </button>
    </>
  );
}
