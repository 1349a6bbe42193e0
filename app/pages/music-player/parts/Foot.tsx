import { desk } from '../../controller/state/desk.ts';
import { toggleKeys } from '../state/keys.ts';
import { network } from '../state/network.ts';

export function Foot() {
  const notice = desk.use((state) => state.notice);
  const { name, isOpen } = network.use((state) => state);
  return (
    <footer className="foot" role="status">
      {notice ? (
        <>
          <span className={notice.problem ? 'warn' : ''}>
            {notice.problem && '▲ '}
            {notice.text}
          </span>
          {notice.action && (
            <button type="button" className="link" onClick={notice.action.run}>
              {notice.action.label}
            </button>
          )}
          <button type="button" className="link" onClick={() => desk.set({ notice: null })}>
            Dismiss
          </button>
        </>
      ) : (
        isOpen && name && <span>Others see this player as “{name}”</span>
      )}
      <span className="end">Keys act at once, while this window is in front.</span>
      <button type="button" onClick={toggleKeys}>
        <kbd>?</kbd> All keys
      </button>
    </footer>
  );
}
