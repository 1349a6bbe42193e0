import { empty, endless } from './endless.ts';

/** Each digit is a strip that rolls just before the change and lands on it: an endless animation, no timer. */

/** How many values a place has, and the seconds each stands. `H` shows two figures. */
const PLACES: Record<string, [count: number, seconds: number]> = {
  H: [24, 3600],
  M: [6, 600],
  m: [10, 60],
  S: [6, 10],
  s: [10, 1],
};
const ROLL_SECONDS = 0.36;

/** Fills an element with digits: `format` such as "H:Mm", `at` in seconds; counting down ends at 0 and stays. */
export function rollDigits(element: HTMLElement, format: string, at: number, down = false) {
  empty(element);
  element.append(...[...format].map((key) => (PLACES[key] ? digit(key, at, down) : mark(key))));
}

function mark(text: string): HTMLElement {
  const element = document.createElement('span');
  element.className = 'colon';
  element.textContent = text;
  return element;
}

function digit(key: string, at: number, down: boolean): HTMLElement {
  const [count, each] = PLACES[key]!;
  const values = Array.from({ length: count + 1 }, (_, i) =>
    String((down ? count - i : i) % count).padStart(key === 'H' ? 2 : 1, '0'),
  );
  const cell = document.createElement('span');
  cell.className = 'digit';
  cell.dataset.width = values[0];
  const strip = cell.appendChild(document.createElement('i'));
  strip.textContent = values.join('\n');

  const cycle = count * each;
  const stand = (index: number, offset: number): Keyframe => ({
    translate: `0 ${(-100 * index) / (count + 1)}%`,
    offset,
  });
  const frames = values
    .slice(1)
    .flatMap((_, i) => [
      stand(i, i / count),
      { ...stand(i, (i + 1 - ROLL_SECONDS / each) / count), easing: 'cubic-bezier(.5,0,.15,1)' },
    ]);
  const whole = [...frames, stand(count, 1)];
  if (down) countDown(strip, whole, at, cycle, each);
  else endless(strip, whole, cycle * 1000, at * 1000);
  return cell;
}

/** Ends at 0 and stays there; begins a whole cycle in the past, as endless moves do. */
function countDown(strip: HTMLElement, frames: Keyframe[], at: number, cycle: number, each: number) {
  const past = Math.ceil(at / cycle) * cycle + cycle + each - 1;
  strip.animate(frames, { duration: cycle * 1000, delay: (at - past) * 1000, iterations: past / cycle, fill: 'both' });
}
