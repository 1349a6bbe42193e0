import { desktop } from '../../shared/desktop.ts';
import { foot } from '../../shared/notices.ts';
import { NoticeLine } from '../../shared/parts/NoticeLine.tsx';
import { desk } from '../state/desk.ts';
import { diagnostics, forgetError, openDiagnostics } from '../state/diagnostics.ts';
import { footLine } from '../state/footLine.ts';

/** One line for everything the operator should know; it stands where it always stands. `Spoken` says what is new in it. */
export function Foot() {
  const sheet = desk.use((state) => state.sheet);
  return (
    <footer className="foot">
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
  const line = footLine(state, notice);
  if (!line) return null;
  return (
    <NoticeLine notice={line} dismiss={line.dismiss}>
      {line.more && <span>{line.more}</span>}
    </NoticeLine>
  );
}
