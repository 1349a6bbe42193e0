/*
 * Fills the bottom line of the window with a notice, the name others see, and the way to the sheet
 * of keys.
 */
import { foot } from '../../shared/notices.ts';
import { NoticeLine } from '../../shared/parts/NoticeLine.tsx';
import { toggleKeys } from '../state/keys.ts';
import { network } from '../state/network.ts';

export function Foot() {
  // A notice takes the place of the name, which otherwise shows only while the network is open.
  const notice = foot.use((state) => state.notice);
  const { name, isOpen } = network.use((state) => state);
  return (
    <footer className="foot" role="status">
      {notice ? <NoticeLine notice={notice} /> : isOpen && name && <span>Others see this player as “{name}”</span>}
      <span className="end">Keys act at once, while this window is in front.</span>
      <button type="button" onClick={toggleKeys}>
        <kbd>?</kbd> All keys
      </button>
    </footer>
  );
}
