/*
 * Replaces the lines in a list and lets the new ones alternate for ever. What stood there is
 * lifted off first, then each item is cut into lines that fit, and every line gets an endless
 * animation of the same length, shifted by the time of those before it. A single line just comes
 * in and stays.
 */
import { directionOf } from './direction.ts';
import { LAND } from './motion.ts';

/** Items that take turns on one line: each comes up, stands long enough to be read, and lifts off. */

const CHANGE = 460;
const LEAVE = 180;
/**
 * In milliseconds: 20 characters stand for 3700.
 */
const readingTime = (text: string) => 2600 + text.length * 55;

export function turn(list: HTMLElement, items: string[]) {
  const old = [...list.children] as HTMLElement[];
  old.forEach(dismiss);
  const free = old.length ? LEAVE : 0;
  const lines = items.flatMap((item) => parts(list, item));
  const whole = lines.reduce((sum, line) => sum + readingTime(line), 0);
  let from = 0;
  for (const line of lines) {
    const item = addLine(list, line);
    const to = from + readingTime(line);
    // With lines of 3700 and 4800 ms the round is 8500, and the second starts 3700 after the
    // first.
    if (lines.length > 1) takeTurn(item, free + from, to - from, whole);
    else if (free) item.animate([BELOW, STANDS], { duration: CHANGE, delay: free, easing: LAND, fill: 'backwards' });
    from = to;
  }
}

const STANDS = { opacity: 1, translate: '0 0' };
const ABOVE = { opacity: 0, translate: '0 -45%' };
const BELOW = { opacity: 0, translate: '0 45%' };

/**
 * Offsets must ascend: `time` is at least 2600, well above CHANGE and LEAVE together. Filling
 * backwards hides a line until its first turn.
 */
function takeTurn(item: HTMLElement, delay: number, time: number, whole: number) {
  const at = (moment: number) => moment / whole;
  item.animate(
    [
      { ...BELOW, offset: 0, easing: LAND },
      { ...STANDS, offset: at(CHANGE) },
      { ...STANDS, offset: at(time - LEAVE), easing: 'ease-in' },
      { ...ABOVE, offset: at(time) },
      { ...ABOVE, offset: 1 },
    ],
    { duration: whole, delay, iterations: Infinity, fill: 'backwards' },
  );
}

function dismiss(item: HTMLElement) {
  // Read before the cancelling, which would drop the animated value and make the item jump.
  const { opacity } = getComputedStyle(item);
  for (const running of item.getAnimations()) running.cancel();
  const lift = item.animate(
    { opacity: [opacity, 0], translate: ['0 0', '0 -45%'] },
    { duration: LEAVE, easing: 'ease-in', fill: 'forwards' },
  );
  // A new call of turn cancels a lift under way; the item has to go then too.
  lift.onfinish = lift.oncancel = () => item.remove();
}

/** What is too long for one line takes several turns. */
function parts(list: HTMLElement, text: string): string[] {
  // Measured inside the list, so that its styles count. A word wider than the list still gets a
  // line of its own.
  const probe = addLine(list, text);
  const found: string[] = [];
  for (const word of text.split(/\s+/)) {
    const longer = found.length ? `${found.at(-1)} ${word}` : word;
    probe.textContent = longer;
    if (found.length && probe.scrollWidth <= list.clientWidth) found[found.length - 1] = longer;
    else found.push(word);
  }
  probe.remove();
  return found;
}

function addLine(list: HTMLElement, text: string): HTMLElement {
  const item = list.appendChild(document.createElement('li'));
  item.className = 'upright';
  item.dir = directionOf(text);
  item.textContent = text;
  return item;
}
