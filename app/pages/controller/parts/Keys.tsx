/*
 * Lists the keys of the controller for `KeySheet` to show. It is text only and handles no key
 * press. The names of the air keys and the holding time come from the model, so they follow a
 * change there; the others are written out by hand.
 */
import { type KeyNames, KeySheet } from '../../shared/parts/KeySheet.tsx';
import { AIR_KEYS, CLEAR_HOLD_MS } from '../model/keys.ts';

/**
 * Asked once, when the module loads.
 */
const isMac = navigator.platform.startsWith('Mac');
export const DELETE_KEYS = isMac ? ['⌘', '⌫'] : ['Delete'];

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
  [['Ctrl', 'D'], 'Copy the selected rows'],
  [['Ctrl', 'G'], 'Put selected rows on one timeline'],
  [DELETE_KEYS, 'Delete the row'],
  [['Ctrl', 'Z'], 'Take back the last step, then the one before'],
];

export const Keys = () => <KeySheet keys={KEYS} className="keys" />;
