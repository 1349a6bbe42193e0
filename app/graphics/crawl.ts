import { directionOf } from './direction.ts';
import { discard } from './endless.ts';
import { leaveBehind, replace } from './motion.ts';

// A crawling line of items. Each makes the same endless pass, only its delay differs; a single one stands.

/** Of a long list several items go together: thousands of moves would hold up the whole picture. */
const MOST_MOVES = 150;
/** 3 pixels a frame at 50 frames a second. */
const SPEED = 150;
/** Room outside both ends of the line in which nothing can be seen any more. */
const MARGIN = 100;

/** Starts the line, or lets new items queue behind what is being read. */
export function crawl(list: HTMLElement, items: string[]) {
  const old = [...list.children] as HTMLElement[];
  const stands = old.every((item) => !item.getAnimations().length);
  if (!old.length) list.style.translate = '';

  const single = items.length === 1 && addItem(list, items[0]!);
  if (single && single.offsetWidth + 40 <= list.clientWidth) {
    single.classList.add('alone');
    comeToRest(list, single, stands ? undefined : finishPasses(list, old));
    if (!stands || !old[0]) return;
    replace(single, leaveBehind(old[0]));
    discard(old[0]);
    return;
  }
  if (single) single.remove();
  const begin = old.length ? finishPasses(list, old) : 0;
  if (items.length) queue(list, items, begin);
  if (stands) gatherSpeed(list);
}

/** Where the line's own beginning is, as its items count: it moved on while they gathered speed. */
const shiftOf = (list: HTMLElement) => Number.parseFloat(list.style.translate) || 0;
const placeOf = (item: HTMLElement) => new DOMMatrix(getComputedStyle(item).transform).e;
const at = (x: number) => `translateX(${x}px)`;

/** What can be seen finishes its pass; gives the place behind it. */
function finishPasses(list: HTMLElement, items: HTMLElement[]): number {
  const shift = Number.parseFloat(getComputedStyle(list).translate) || 0;
  const end = list.clientWidth + MARGIN;
  let behind = end - shift;
  for (const item of items) {
    const left = placeOf(item);
    const right = left + item.offsetWidth;
    if (left + shift >= end || right + shift <= -MARGIN) {
      discard(item);
      continue;
    }
    const pass = item.classList.contains('alone') ? setOff(item, left) : item.getAnimations()[0]!;
    const { currentIteration } = pass.effect!.getComputedTiming();
    pass.effect!.updateTiming({ iterations: (currentIteration ?? 0) + 1 });
    pass.onfinish = () => item.remove();
    behind = Math.max(behind, right);
  }
  return behind;
}

/** A single item that stood, or was about to, makes room for others. */
function setOff(item: HTMLElement, from: number): Animation {
  for (const move of item.getAnimations()) move.cancel();
  const way = from + item.offsetWidth + 1000;
  return item.animate({ transform: [at(from), at(from - way)] }, (way / SPEED) * 1000);
}

const BRAKING = 240;

function comeToRest(list: HTMLElement, item: HTMLElement, from?: number) {
  const rest = -shiftOf(list);
  item.style.transform = at(rest);
  if (from === undefined) return;
  const steady = (from - rest - BRAKING) / SPEED;
  const braking = (2 * BRAKING) / SPEED;
  item.animate(
    [
      { transform: at(from) },
      { transform: at(rest + BRAKING), offset: steady / (steady + braking), easing: 'cubic-bezier(.33,.67,.67,1)' },
      { transform: at(rest) },
    ],
    (steady + braking) * 1000,
  );
}

function queue(list: HTMLElement, items: string[], begin: number) {
  const end = list.clientWidth + MARGIN;
  const together = Math.ceil(items.length / MOST_MOVES);
  const run: { wagon: HTMLElement; width: number }[] = [];
  // A gap once a round, so that nothing peeks out in front of the first item.
  let length = MARGIN;
  let longest = 0;
  do {
    const wagons: HTMLElement[] = [];
    for (const [i, text] of items.entries()) {
      if (i % together === 0) wagons.push(list.appendChild(document.createElement('div')));
      addItem(wagons.at(-1)!, text);
    }
    for (const wagon of wagons) {
      const width = wagon.offsetWidth;
      run.push({ wagon, width });
      length += width;
      longest = Math.max(longest, width);
    }
  } while (length < end + longest + 400);

  const round = (length / SPEED) * 1000;
  let place = begin;
  for (const { wagon, width } of run) {
    wagon.animate(
      { transform: [at(end), at(end - length)] },
      {
        duration: round,
        // The first run doesn't wait, it is in the middle of its round: so a video export takes just one round of it.
        delay: ((place - end) / SPEED) * 1000 - (begin ? 0 : round),
        iterations: Infinity,
        fill: 'backwards',
      },
    );
    place += width;
  }
}

function addItem(list: HTMLElement, text: string): HTMLElement {
  const item = list.appendChild(document.createElement('li'));
  const words = item.appendChild(document.createElement('span'));
  words.className = 'upright';
  words.dir = directionOf(text);
  words.textContent = text;
  return item;
}

/** What stands can be read, then the line gathers speed. */
function gatherSpeed(list: HTMLElement) {
  const shift = shiftOf(list);
  const after = (seconds: number) => `${shift + SPEED * seconds}px`;
  list.style.translate = after(2.2);
  list.animate(
    [
      { translate: after(0) },
      { translate: after(1.6), offset: 1.6 / 2.8, easing: 'cubic-bezier(.33,.67,.67,1)' },
      { translate: after(2.2) },
    ],
    2800,
  );
}
