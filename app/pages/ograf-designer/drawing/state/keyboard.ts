/*
 * Turns key presses anywhere on the page into acts on the drawing. A press is looked up in one of
 * three tables, for Alt, for Ctrl or Cmd, or for neither, and is dropped when the focused element
 * needs the key itself. The handlers read the board when they run, so the tables can be built once
 * and hold no state. Call listenToKeys when the page appears and the function it returns when the
 * page goes.
 */
import { withChanged } from '../../../../shared/designer/arrange.ts';
import { totalOf } from '../../../../shared/designer/document.ts';
import { withStep } from '../../../../shared/designer/order.ts';
import { isSameTime, withoutKeys } from '../../../../shared/designer/tracks.ts';
import { commandKeyOf } from '../../../shared/commandKey.ts';
import { isDrawn, placeInMiddle } from '../stage/place.ts';
import { board, change, goTo, placeOfPart, redo, type Stretch, select, selectedLayers, undo } from './board.ts';
import {
  copySelected,
  deleteSelected,
  groupSelected,
  movedBy,
  moveSelectedKeys,
  nudgeSelected,
  toggleSelectedKeys,
} from './edits.ts';
import { library, save } from './library.ts';
import { togglePlaying } from './playing.ts';

const PICTURE_MS = 40;
const COPY_DISTANCE = 30;

/**
 * Shift makes a press ten times as large: an arrow nudges by 10 pixels instead of 1, and with Ctrl
 * it steps 400 ms instead of 40.
 */
const far = ({ shiftKey }: KeyboardEvent) => (shiftKey ? 10 : 1);

const step = (direction: 1 | -1) => (event: KeyboardEvent) =>
  goTo(board.get().time + direction * PICTURE_MS * far(event));

/**
 * One of the two must be 0: nudgeSelected moves along x unless x is 0, so a diagonal would lose
 * its y.
 */
const nudge = (x: number, y: number) => (event: KeyboardEvent) =>
  nudgeSelected({ x: x * far(event), y: y * far(event) });

const order = (direction: 1 | -1) => () => {
  const { document, selected } = board.get();
  const ids = movedBy(document, selected).map(({ id }) => id);
  if (ids.length) change((before) => withStep(before, ids, direction));
};

/** To the next keyframe of what is selected, else of all layers. */
const jump = (direction: 1 | -1) => () => {
  const { time, document } = board.get();
  const layers = selectedLayers();
  const keys = (layers.length ? layers : document.layers).flatMap((layer) => layer.timelineKeyframes);
  // Keyframes at the current time are left out, or a jump back would stay where it is. With
  // keyframes at 0, 400 and 1000 and the timeline at 400, forward leads to 1000 and back to 0.
  const ahead = keys.map((key) => key.time).filter((at) => !isSameTime(at, time) && at > time === direction > 0);
  if (ahead.length) goTo(direction > 0 ? Math.min(...ahead) : Math.max(...ahead));
};

const goToPart = (part: 'start' | 'hold' | 'end') => () => goTo(placeOfPart(part, board.get().document.durations));

/** The chosen keyframe, or the selected layers. */
function remove(): void {
  const { stretch } = board.get();
  if (stretch) removeKey(stretch);
  else deleteSelected();
}

function removeKey(stretch: Stretch): void {
  change((document) =>
    withChanged(document, [stretch.layer], (layer) => withoutKeys(layer, stretch, document.durations)),
  );
  // The chosen keyframe is gone, so the next Delete is for the selected layers again.
  board.set({ stretch: null });
}

function drawInMiddle(): void {
  const { tool } = board.get();
  if (isDrawn(tool)) placeInMiddle(tool);
}

/** The sheet that is open, else the tool, else the selection. */
function leave(): void {
  if (library.get().isAsking) library.set({ isAsking: false });
  else if (board.get().tool !== 'select') board.set({ tool: 'select' });
  else select();
}

const KEYS: Record<string, (event: KeyboardEvent) => void> = {
  ' ': togglePlaying,
  '1': goToPart('start'),
  '2': goToPart('hold'),
  '3': goToPart('end'),
  arrowleft: nudge(-1, 0),
  arrowright: nudge(1, 0),
  arrowup: nudge(0, -1),
  arrowdown: nudge(0, 1),
  home: () => goTo(0),
  end: () => goTo(totalOf(board.get().document.durations)),
  ',': jump(-1),
  '.': jump(1),
  k: toggleSelectedKeys,
  v: () => board.set({ tool: 'select' }),
  t: () => board.set({ tool: 'text' }),
  r: () => board.set({ tool: 'rect' }),
  e: () => board.set({ tool: 'ellipse' }),
  delete: remove,
  backspace: remove,
  enter: drawInMiddle,
  escape: leave,
};

const WITH_CTRL: Record<string, (event: KeyboardEvent) => void> = {
  z: ({ shiftKey }) => (shiftKey ? redo() : undo()),
  y: redo,
  s: save,
  g: groupSelected,
  d: () => copySelected(COPY_DISTANCE),
  a: () => select(...board.get().document.layers.map(({ id }) => id)),
  arrowleft: step(-1),
  arrowright: step(1),
};

/**
 * Alt is looked at before Ctrl, so Ctrl+Alt with an arrow moves keyframes, not the timeline.
 */
const WITH_ALT: Record<string, (event: KeyboardEvent) => void> = {
  arrowleft: (event) => moveSelectedKeys(-PICTURE_MS * far(event)),
  arrowright: (event) => moveSelectedKeys(PICTURE_MS * far(event)),
  arrowup: order(1),
  arrowdown: order(-1),
};

const TYPING = 'textarea, input:not([type="color"])';
const FIELD = `select, ${TYPING}`;

/** Whether a key is meant for the field, the list or the button that has the focus. */
function isTaken(at: Element, key: string, isCommand: boolean): boolean {
  if (key === 'escape') return false;
  // Enter reaches the page only while a tool that draws is chosen; otherwise it stays with
  // whatever has the focus.
  if (key === 'enter' && !isDrawn(board.get().tool)) return true;
  if (!at.matches(TYPING))
    return !isCommand && (at.matches('select') || (at.matches('button') && [' ', 'enter'].includes(key)));
  // What is typed into a value of the drawing is a step of the drawing.
  const isStep = ['z', 'y'].includes(key) && board.get().tab === 'layer' && at.closest('.values') !== null;
  // While typing, Ctrl+A or Ctrl+D stay with the field. Only saving gets through, and undo and
  // redo in the values of a layer.
  return !isCommand || !(key === 's' || isStep);
}

/** Keys for the whole page. */
export function listenToKeys(): () => void {
  const press = (event: KeyboardEvent) => {
    if (event.isComposing || library.get().isOpening) return;
    const isCommand = event.ctrlKey || event.metaKey;
    const key = commandKeyOf(event).toLowerCase();
    const at = event.target instanceof Element ? event.target : document.body;
    const act = (event.altKey ? WITH_ALT : isCommand ? WITH_CTRL : KEYS)[key];
    // Returns before preventDefault, so the browser still handles keys that are not used here.
    if (!act || isTaken(at, key, isCommand)) return;
    event.preventDefault();
    const isInField = at instanceof HTMLElement && at.matches(FIELD) && !at.closest('.sheet');
    // Saving leaves the cursor in the field; other keys that get this far take the focus away
    // before they act.
    if (isInField && key !== 's') at.blur();
    // Then the next letter is a tool again, and what is selected stays so.
    if (!isInField || key !== 'escape') act(event);
  };
  // Whoever presses a button by the pointer leaves the keyboard to the page.
  const click = ({ detail, target }: MouseEvent) => {
    // A click made by the keyboard has a detail of 0 and keeps its focus. After a pointer click,
    // Space would otherwise press the button again instead of playing.
    if (detail > 0 && target instanceof Element) target.closest('button')?.blur();
  };
  window.addEventListener('keydown', press);
  window.addEventListener('click', click);
  return () => {
    window.removeEventListener('keydown', press);
    window.removeEventListener('click', click);
  };
}
