/*
 * Lists the keys of the drawing page for the shared `KeySheet` to show.
 */
import { type KeyNames, KeySheet } from '../../shared/parts/KeySheet.tsx';

/**
 * A modifier stands only at the first key of a row and holds for the next: 'Ctrl ←' and '→' mean
 * Ctrl with either. These are only words; a shortcut changed where keys are handled must be
 * changed here as well.
 */
const KEYS: KeyNames = [
  [['Space'], 'Play, or stop'],
  [['1', '2', '3'], 'Go to Start, Hold, End'],
  [['Ctrl ←', '→'], 'One frame; with Shift ten'],
  [[',', '.'], 'Last, next keyframe'],
  [['K'], 'Keyframe here; in a number, for that alone'],
  [['Alt ←', '→'], 'Keyframe earlier, later'],
  [['V', 'T', 'R', 'E'], 'Select, text, rectangle, ellipse'],
  [['Enter'], 'Draw it in the middle'],
  [['←', '↑', '→', '↓'], 'Move what is selected; with Shift by ten'],
  [['Alt ↑', '↓'], 'Bring it forward, back'],
  [['Esc'], 'Leave the field, then the selection'],
  [['Alt'], 'Drag: leave a copy'],
  [['Shift'], 'Drag: keep straight, keep shape; let go a picture’s'],
  [['Del'], 'Delete'],
  [['Ctrl D'], 'Copy'],
  [['Ctrl G'], 'Group'],
  [['Ctrl Z'], 'Undo, also the assistant; with Shift, redo'],
  [['Ctrl S'], 'Save'],
];

export const Help = () => <KeySheet keys={KEYS} className="help" />;
