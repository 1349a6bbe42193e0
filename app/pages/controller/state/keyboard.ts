import { steady } from '../../shared/steady.ts';
import { deckOf } from '../model/deck.ts';
import { AIR_KEYS, CLEAR_HOLD_MS, commandOf, type KeyCommand, pressOf } from '../model/keys.ts';
import { linesIn } from '../model/scene.ts';
import { atHand } from './air/aim.ts';
import { press } from './air/playout.ts';
import { answer } from './answers.ts';
import { desk } from './desk.ts';
import { cut } from './devices/switcher.ts';
import { removeSelected } from './rundown/deletion.ts';
import { duplicate, groupSelected, moveSelected } from './rundown/rundown.ts';
import { select, selectBy } from './rundown/selection.ts';
import { undo } from './rundown/undo.ts';

/** The keys of the whole page. `onClearHeld` tells while the clear key is down. */
export function listenToKeys(onClearHeld: (held: boolean) => void): () => void {
  let clearing: ReturnType<typeof setTimeout> | undefined;
  const stopClearing = () => {
    clearTimeout(clearing);
    clearing = undefined;
    onClearHeld(false);
  };

  const down = (event: KeyboardEvent) => {
    const pressesButton = isButton(event.target) && ['Enter', ' '].includes(event.key);
    const command = commandOf(pressOf(event, isTyping(event.target) || pressesButton));
    if (!command) return;
    event.preventDefault();
    if (command.do !== 'clear') {
      obey(command);
      return;
    }
    onClearHeld(true);
    clearing = setTimeout(() => {
      stopClearing();
      press('clear');
    }, CLEAR_HOLD_MS);
  };
  const up = ({ key }: KeyboardEvent) => {
    if (key !== AIR_KEYS.clear) return;
    if (clearing) answer(deckOf(atHand()).clear.says); // it was let go too soon
    stopClearing();
  };
  // A mouse click must not leave a button focused: Enter and Space would press it again.
  // Without its press, nothing is dragged.
  const keepFocus = (event: MouseEvent) =>
    event.target instanceof Element && event.target.closest('button:not([draggable=true])') && event.preventDefault();
  // Whoever clicks a button, or ends a line with Enter, is done with the field: what is typed next is for the rundown.
  // One that was pressed by key keeps the focus, for the next press.
  const clicked = ({ target, detail }: MouseEvent) => isButton(target) && detail > 0 && leaveField();
  const entered = ({ key, target, isComposing }: KeyboardEvent) => {
    const isLine = target instanceof HTMLInputElement && !target.form;
    const isLeft = document.activeElement !== target; // it has already led on to the next field
    if (key === 'Enter' && isLine && !isComposing && !isLeft) leaveField();
  };
  const chosen = ({ target }: Event) => {
    const isByMouse = target instanceof HTMLSelectElement && !target.matches(':focus-visible');
    if (isByMouse) leaveField();
  };
  // While the browser's menu is open it takes the keys.
  const keepKeys = (event: MouseEvent) => !isTyping(event.target) && event.preventDefault();

  const ends = new AbortController();
  const { signal } = ends;
  window.addEventListener('keydown', down, { capture: true, signal });
  window.addEventListener('keyup', up, { capture: true, signal });
  window.addEventListener('blur', stopClearing, { signal });
  window.addEventListener('mousedown', keepFocus, { signal });
  window.addEventListener('contextmenu', keepKeys, { signal });
  window.addEventListener('click', clicked, { capture: true, signal });
  window.addEventListener('dragend', leaveField, { signal });
  window.addEventListener('keydown', entered, { signal });
  window.addEventListener('submit', () => isTyping(document.activeElement) && leaveField(), { signal });
  window.addEventListener('change', chosen, { signal });
  return () => ends.abort();
}

export const isTyping = (target: EventTarget | null) =>
  target instanceof Element && target.matches('input, textarea, select');
const isButton = (target: EventTarget | null) => target instanceof Element && target.closest('button') !== null;

function obey(command: Exclude<KeyCommand, { do: 'clear' }>): void {
  const { sheet } = desk.get();
  if (command.do === 'select') selectBy(command.by, command.extend);
  else if (command.do === 'move') moveSelected(command.by);
  else if (command.do === 'digit') typeNumber(command.digit);
  else if (command.do === 'edit') focus('.fields :is(input, textarea, select)', '.form .title');
  else if (command.do === 'find') focus('.panel:not([hidden]) [data-find]');
  else if (command.do === 'back') leave();
  else if (command.do === 'keys') desk.set({ sheet: sheet === 'keys' ? null : 'keys' });
  else if (command.do === 'delete') void removeSelected();
  else if (command.do === 'duplicate') void duplicate();
  else if (command.do === 'group') void groupSelected();
  else if (command.do === 'undo') undo();
  else if (command.do === 'cut') cut();
  else if (command.do !== 'nothing') press(command.do);
}

function leave(): void {
  desk.set({ sheet: null, marked: [] });
  leaveField();
}

function leaveField(): void {
  (document.activeElement as HTMLElement | null)?.blur();
  typed.text = '';
}

/** The first selector that finds something counts. */
function focus(...selectors: string[]): void {
  const found = selectors.map((selector) => document.querySelector<HTMLInputElement>(selector));
  const input = found.find((element) => element !== null);
  input?.focus();
  input?.select?.();
}

const NUMBER_MS = 800;
const typed = { text: '', at: 0 };

/** Digits that follow each other are one row number. */
function typeNumber(digit: string): void {
  const now = steady();
  typed.text = now - typed.at < NUMBER_MS ? typed.text + digit : digit;
  typed.at = now;
  const line = linesIn(desk.get().rows).find((each) => each.kind === 'row' && each.number === Number(typed.text));
  if (line) select(line.key);
}
