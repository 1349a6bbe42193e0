import { empty, endless } from './endless.ts';

/** Each digit is a strip that rolls just before the change and lands on it: an endless animation, no timer. */

/** How many values a place has, and the seconds each stands. */
const PLACES: Record<string, [count: number, seconds: number]> = {
  /** Hours of the day, in two figures. */
  H: [24, 3600],
  /** Hundreds of minutes: there is nothing to see of them before they are reached. */
  C: [10, 6000],
  /** Tens of minutes, which go on after the hour. */
  T: [10, 600],
  M: [6, 600],
  m: [10, 60],
  S: [6, 10],
  s: [10, 1],
};
const ROLL_SECONDS = 0.36;

type Way = 'up' | 'down' | 'still';

/** Fills an element with digits: `format` such as "H:Mm", `at` in seconds; counting down ends at 0 and stays. */
export function rollDigits(element: HTMLElement, format: string, at: number, way: Way = 'up') {
  empty(element);
  element.append(...[...format].map((key) => (PLACES[key] ? digit(key, at, way) : mark(key))));
}

/** By itself what has just begun to roll waits for the next picture, and the clock of a busy page is late for good. */
export function startAtOnce(digits: HTMLElement) {
  for (const roll of digits.getAnimations({ subtree: true })) if (roll.pending) roll.startTime = performance.now();
}

function mark(text: string): HTMLElement {
  const element = document.createElement('span');
  element.className = 'colon';
  element.textContent = text;
  return element;
}

function digit(key: string, at: number, way: Way): HTMLElement {
  const [count, each] = PLACES[key]!;
  const values = Array.from({ length: count + 1 }, (_, i) => figures(key, (way === 'down' ? count - i : i) % count));
  const cell = document.createElement('span');
  cell.className = 'digit';
  const room = cell.appendChild(document.createElement('span'));
  room.textContent = '0'.repeat(figures(key, 1).length);
  const strip = cell.appendChild(document.createElement('i'));
  strip.textContent = values.join('\n');

  roll(strip, (index) => ({ translate: `0 ${(-100 * index) / (count + 1)}%` }));
  if (key === 'C') roll(room, (index) => ({ fontSize: values[index] === BLANK ? '0em' : '1em' }));
  return cell;

  /** Goes from the look of one value to that of the next. */
  function roll(part: HTMLElement, look: (index: number) => Record<string, string>) {
    const stands = values.slice(1).flatMap((_, i) => [
      { ...look(i), offset: i / count },
      { ...look(i), offset: (i + 1 - ROLL_SECONDS / each) / count, easing: 'cubic-bezier(.5,0,.15,1)' },
    ]);
    const frames = [...stands, { ...look(count), offset: 1 }];
    const cycle = count * each;
    if (way === 'still') Object.assign(part.style, look(Math.floor(at / each) % count));
    else if (way === 'up') endless(part, frames, cycle * 1000, at * 1000);
    else countDown(part, frames, at, cycle, each);
  }
}

/** A line of its own, even as the last one. */
const BLANK = ' ';

function figures(key: string, value: number): string {
  if (key === 'C' && value === 0) return BLANK;
  return String(value).padStart(key === 'H' ? 2 : 1, '0');
}

/** Ends at 0 and stays there; begins a whole cycle in the past, as endless moves do. */
function countDown(part: HTMLElement, frames: Keyframe[], at: number, cycle: number, each: number) {
  const past = Math.ceil(at / cycle) * cycle + cycle + each - 1;
  part.animate(frames, { duration: cycle * 1000, delay: (at - past) * 1000, iterations: past / cycle, fill: 'both' });
}
