import { directionOf } from './direction.ts';
import { discard } from './endless.ts';

/** A crawling line of items. Every item makes the same endless pass, only its delay differs. */

/** 3 pixels a frame at 50 frames a second. */
const SPEED = 150;
/** Room outside both ends of the line in which nothing can be seen any more. */
const MARGIN = 60;

/** Starts the line, or lets new items queue behind what is being read. */
export function crawl(list: HTMLElement, items: string[]) {
  const starts = !list.children.length;
  const end = list.clientWidth + MARGIN;
  const begin = starts ? 0 : finishPasses(list, end);
  if (items.length) queue(list, items, end, begin);
  if (starts) gatherSpeed(list);
}

/** What can be seen finishes its pass; gives the place behind it. */
function finishPasses(list: HTMLElement, end: number): number {
  const shift = Number.parseFloat(getComputedStyle(list).translate) || 0;
  let behind = end - shift;
  for (const item of [...list.children] as HTMLElement[]) {
    const left = new DOMMatrix(getComputedStyle(item).transform).e;
    const right = left + item.offsetWidth;
    const pass = item.getAnimations()[0];
    if (!pass || left + shift >= end || right + shift <= -MARGIN) {
      discard(item);
      continue;
    }
    const { currentIteration } = pass.effect!.getComputedTiming();
    pass.effect!.updateTiming({ iterations: (currentIteration ?? 0) + 1 });
    pass.onfinish = () => item.remove();
    behind = Math.max(behind, right);
  }
  return behind;
}

function queue(list: HTMLElement, items: string[], end: number, begin: number) {
  const run: HTMLElement[] = [];
  // A gap once a round, so that nothing peeks out in front of the first item.
  let length = MARGIN;
  let longest = 0;
  do {
    for (const text of items) {
      const item = addItem(list, text);
      run.push(item);
      length += item.offsetWidth;
      longest = Math.max(longest, item.offsetWidth);
    }
  } while (length < end + longest + 400);

  const round = (length / SPEED) * 1000;
  let at = begin;
  const pass = [end, end - length].map((x) => `translateX(${x}px)`);
  for (const item of run) {
    item.animate(
      { transform: pass },
      {
        duration: round,
        // The first run doesn't wait, it is in the middle of its round: so a video export takes just one round of it.
        delay: ((at - end) / SPEED) * 1000 - (begin ? 0 : round),
        iterations: Infinity,
        fill: 'backwards',
      },
    );
    at += item.offsetWidth;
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

/** The first items stand to be read, then the line gathers speed. */
function gatherSpeed(list: HTMLElement) {
  const ahead = (seconds: number) => `${SPEED * seconds}px`;
  list.animate(
    [
      { translate: '0px' },
      { translate: ahead(1.6), offset: 1.6 / 2.8, easing: 'cubic-bezier(.33,.67,.67,1)' },
      { translate: ahead(2.2) },
    ],
    { duration: 2800, fill: 'forwards' },
  );
}
