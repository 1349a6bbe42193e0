import { commandKeyOf } from '../../shared/commandKey.ts';

/** What a key press means, and nothing about how it is done. */
export type KeyCommand =
  | { do: 'in' | 'out' | 'next' | 'send' | 'cut' | 'clear' }
  | { do: 'select'; by: -1 | 1; extend: boolean }
  | { do: 'move'; by: -1 | 1 }
  | { do: 'digit'; digit: string }
  | { do: 'edit' | 'back' | 'find' | 'keys' | 'delete' | 'duplicate' | 'group' | 'undo' }
  /** The browser's own meaning would disturb a show. */
  | { do: 'nothing' };

export interface KeyPress {
  key: string;
  typing: boolean;
  repeat: boolean;
  shift: boolean;
  alt: boolean;
  ctrl: boolean;
  /** A Mac's ⌘, which is one of the `ctrl` keys as well. */
  meta: boolean;
}

/** How long a pointer stays on what reaches the air; and any hand on what empties it. */
export const HOLD_MS = 500;
export const CLEAR_HOLD_MS = 1000;

/** What the browser tells of it. */
type Pressed = Record<'shiftKey' | 'altKey' | 'ctrlKey' | 'metaKey' | 'repeat', boolean> &
  Record<'key' | 'code', string>;

export const pressOf = (pressed: Pressed, typing: boolean): KeyPress => ({
  key: commandKeyOf(pressed),
  typing,
  repeat: pressed.repeat,
  shift: pressed.shiftKey,
  alt: pressed.altKey,
  ctrl: pressed.ctrlKey || pressed.metaKey,
  meta: pressed.metaKey,
});

/** The keys that touch the air. */
export const AIR_KEYS = { in: 'F1', out: 'F2', next: 'F3', send: 'F4', cut: 'F8', clear: 'F12' } as const;
const AIR_COMMANDS = Object.keys(AIR_KEYS) as (keyof typeof AIR_KEYS)[];
const CTRL_KEYS: Record<string, 'duplicate' | 'group' | 'undo'> = { d: 'duplicate', g: 'group', z: 'undo' };
/** What fields need of the browser, and loading the page again. All others open something or close the window. */
const BROWSER_KEYS = 'acvxyzr';

/** F-keys act everywhere, once a press; letters, digits and Space never touch the air. */
export function commandOf({ key, typing, repeat, shift, alt, ctrl, meta }: KeyPress): KeyCommand | null {
  if (/^F\d+$/.test(key)) {
    const command = AIR_COMMANDS.find((each) => AIR_KEYS[each] === key);
    if (alt || ctrl) return null;
    return command && !repeat && !shift ? { do: command } : { do: 'nothing' };
  }
  if (key === 'Escape') return { do: 'back' };
  // Many a Mac has no other key that deletes. Alone it is pressed too easily, by those who think they are typing.
  if (key === 'Backspace' && meta && !typing) return repeat ? { do: 'nothing' } : { do: 'delete' };
  if (ctrl) {
    const letter = key.toLowerCase();
    const command = typing || shift || alt ? undefined : CTRL_KEYS[letter];
    if (command) return repeat ? { do: 'nothing' } : { do: command };
    return /^[a-z]$/.test(letter) && !alt && !BROWSER_KEYS.includes(letter) ? { do: 'nothing' } : null;
  }
  if (typing) return null;
  if (key === 'ArrowUp' || key === 'ArrowDown') {
    const by = key === 'ArrowUp' ? -1 : 1;
    return alt ? { do: 'move', by } : { do: 'select', by, extend: shift };
  }
  if (alt) return null;
  if (/^\d$/.test(key)) return { do: 'digit', digit: key };
  if (key === 'Enter') return { do: 'edit' };
  if (key === '/') return { do: 'find' };
  if (key === '?') return { do: 'keys' };
  if (key === 'Delete') return repeat ? { do: 'nothing' } : { do: 'delete' };
  return key === ' ' ? { do: 'nothing' } : null;
}
