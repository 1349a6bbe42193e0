/*
 * Lists the player's keys as plain text. Nothing is bound here, so a changed shortcut must be
 * changed here too; only the delete keys are imported.
 */
import { DELETE_KEYS } from '../../controller/parts/Keys.tsx';
import { KeySheet } from '../../shared/parts/KeySheet.tsx';

export const AllKeys = () => (
  <KeySheet
    className="keys"
    keys={[
      [['F1', 'F2', 'F3'], 'Play or pause, out, next'],
      [['↑', '↓'], 'Choose a track'],
      [['Alt', '↑'], 'Move the track; Alt ↓ moves it down'],
      [DELETE_KEYS, 'Take the track out of the list'],
      [['/'], 'Find sound; Enter adds it'],
      [['←', '→'], 'On the time line: 5 s back or on'],
      [['Esc'], 'Back to the list'],
    ]}
  />
);
