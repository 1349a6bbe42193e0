import { AIR_KEYS, CLEAR_HOLD_MS } from '../model/keys.ts';

const isMac = navigator.platform.startsWith('Mac');
export const DELETE_KEYS = isMac ? ['⌘', '⌫'] : ['Delete'];

type KeyNames = readonly [caps: readonly string[], does: string][];

const KEYS: KeyNames = [
  [[AIR_KEYS.in, AIR_KEYS.out, AIR_KEYS.next], 'In, out, next'],
  [[AIR_KEYS.send], 'Send changes to the air'],
  [[AIR_KEYS.cut], 'Cut the switcher to what is chosen'],
  [[AIR_KEYS.clear], `Hold ${CLEAR_HOLD_MS / 1000} s: clear both outputs`],
  [['↑', '↓'], 'Select a row; with Shift several'],
  [['1', '4'], 'Type 14: select row 14'],
  [['Enter'], 'Edit the first field'],
  [['Esc'], 'Back to the rundown'],
  [['/'], 'Find a template'],
  [['Alt', '↑'], 'Move the row; Alt ↓ moves it down'],
  [['Ctrl', 'D'], 'Copy the row'],
  [['Ctrl', 'G'], 'Put selected rows on one timeline'],
  [DELETE_KEYS, 'Delete the row'],
  [['Ctrl', 'Z'], 'Take back the last step, then the one before'],
];

/** What each key of a page does. */
export const Keys = ({ keys = KEYS }: { keys?: KeyNames }) => (
  <div className="sheet keys">
    <dl>
      {keys.map(([caps, does]) => (
        <div key={does}>
          <dt>
            {caps.map((cap) => (
              <kbd key={cap}>{cap}</kbd>
            ))}
          </dt>
          <dd>{does}</dd>
        </div>
      ))}
    </dl>
  </div>
);
