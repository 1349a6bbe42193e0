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
  element.replaceChildren(...[...format].map((key) => (PLACES[key] ? digit(key, at, down) : mark(key))));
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
  strip.animate([...frames, stand(count, 1)], {
    duration: cycle * 1000,
    fill: 'both',
    ...(down ? countdown(at, cycle, each) : clock(at, cycle)),
  });
  return cell;
}

/**
 * Both begin whole cycles in the past. The picture is the same, and a video export, which takes delay plus duration
 * for the length of the intro, doesn't wait a day for the hours.
 */
function clock(at: number, cycle: number): KeyframeAnimationOptions {
  return { delay: -(at + cycle) * 1000, iterations: Infinity };
}

function countdown(at: number, cycle: number, each: number): KeyframeAnimationOptions {
  const whole = Math.ceil(at / cycle) * cycle + cycle;
  return { delay: (at - whole - each + 1) * 1000, iterations: (whole + each - 1) / cycle };
}
