/*
 * Works the planner from the keyboard. Each keydown goes to one of three handlers: leaveField
 * while the focus is in an input, goBack with Ctrl or Meta held, act for the rest. Each says
 * whether it used the key, and only then is the browser's own action stopped. Changes go to the
 * planner's state; the stage is only asked to walk, and how far the view has gone round.
 */
import type { RefObject } from 'react';
import { commandKeyOf } from '../shared/commandKey.ts';
import type { Stage } from './stage/openStage.ts';
import { planner, put, redo, remove, select, selectedThing, undo } from './state.ts';

/** To the right and to the front, as the operator sees it. */
const ARROWS: Record<string, [number, number]> = {
  ArrowLeft: [-1, 0],
  ArrowRight: [1, 0],
  ArrowUp: [0, -1],
  ArrowDown: [0, 1],
};
const TURNS: Record<string, number> = { ',': -15, '.': 15 };
const STEP = 0.1;

const isTyping = (target: EventTarget | null) => target instanceof HTMLInputElement;

export function listenToKeys(stage: RefObject<Stage | null>): () => void {
  const press = (event: KeyboardEvent) => {
    if (event.isComposing) return;
    // The field comes first, so that arrows, Delete and Ctrl+Z go on editing text while somebody
    // types.
    const isDone = isTyping(event.target)
      ? leaveField(event)
      : event.ctrlKey || event.metaKey
        ? goBack(event)
        : act(event);
    if (isDone) event.preventDefault();
  };

  function act({ key, shiftKey, target }: KeyboardEvent): boolean {
    const thing = selectedThing(planner.get());
    const arrow = ARROWS[key];
    // With nothing selected the arrows move the view instead: 15 degrees sideways, 7.5 up or down.
    if (arrow && !thing) {
      stage.current?.walk((arrow[0] * Math.PI) / 12, (-arrow[1] * Math.PI) / 24);
      return true;
    }
    if (!thing) return false;
    const { id, x, z, turn } = thing;
    if (arrow) {
      // As seen, not as stored: after one quarter, ArrowRight [1, 0] becomes [0, -1], so z falls
      // by 0.1 and x stays.
      const [right, front] = seenFrom(stage.current?.quarter() ?? 0, arrow);
      const step = shiftKey ? 1 : STEP;
      put(id, { x: x + right * step, z: z + front * step }, 'nudge');
    } else if (TURNS[key]) put(id, { turn: turn + TURNS[key] }, 'nudge');
    else if (key === 'Delete' || key === 'Backspace') remove(id);
    else if (key === 'Escape') select(null);
    else if (key === 'Enter' && !(target instanceof HTMLButtonElement)) document.getElementById('name')?.focus();
    else return false;
    return true;
  }

  // Whoever clicks is done with the field, and a clicked button must not take the next Enter.
  const click = (event: MouseEvent) => {
    if (isTyping(event.target)) return;
    if (isTyping(document.activeElement)) (document.activeElement as HTMLElement).blur();
    if ((event.target as Element).closest('button')) event.preventDefault();
  };

  document.addEventListener('keydown', press);
  document.addEventListener('mousedown', click);
  return () => {
    document.removeEventListener('keydown', press);
    document.removeEventListener('mousedown', click);
  };
}

function leaveField({ key, target }: KeyboardEvent): boolean {
  const input = target as HTMLInputElement;
  // Enter inside a form is left alone, so that it can still submit.
  if (key !== 'Escape' && (key !== 'Enter' || input.form)) return false;
  input.blur();
  return true;
}

function goBack(event: KeyboardEvent): boolean {
  const letter = commandKeyOf(event).toLowerCase();
  // Shift+Z has to be looked at before plain z, or it would undo.
  if (letter === 'y' || (letter === 'z' && event.shiftKey)) redo();
  else if (letter === 'z') undo();
  else return false;
  return true;
}

/** What is to the right for somebody who has walked round the studio by so many quarters. */
function seenFrom(quarter: number, [right, front]: [number, number]): [number, number] {
  const [sin, cos] = [Math.sin((quarter * Math.PI) / 2), Math.cos((quarter * Math.PI) / 2)];
  return [right * cos + front * sin, front * cos - right * sin];
}
