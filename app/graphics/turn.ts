import { directionOf } from './direction.ts';

/** Items that take turns on one line: each comes up, stands long enough to be read, and lifts off. */

const CHANGE = 460;
const readingTime = (text: string) => 2600 + text.length * 55;

export function turn(list: HTMLElement, items: string[]) {
  for (const old of [...list.children] as HTMLElement[]) dismiss(old);
  const lines = items.flatMap((item) => parts(list, item));
  const whole = lines.reduce((sum, line) => sum + readingTime(line), 0);
  let from = 0;
  for (const line of lines) {
    const item = addLine(list, line);
    const to = from + readingTime(line);
    if (lines.length > 1) takeTurn(item, from, to, whole);
    from = to;
  }
}

function takeTurn(item: HTMLElement, from: number, to: number, whole: number) {
  const at = (time: number) => time / whole;
  const stands = { opacity: 1, translate: '0 0' };
  const above = { opacity: 0, translate: '0 -45%' };
  const below = { opacity: 0, translate: '0 45%' };
  item.animate(
    [
      { ...below, offset: 0, easing: 'cubic-bezier(.14,.6,.12,1)' },
      { ...stands, offset: at(CHANGE) },
      { ...stands, offset: at(to - from - 180), easing: 'ease-in' },
      { ...above, offset: at(to - from) },
      { ...above, offset: 1 },
    ],
    { duration: whole, delay: from, iterations: Infinity, fill: 'backwards' },
  );
}

function dismiss(item: HTMLElement) {
  const { opacity } = getComputedStyle(item);
  for (const running of item.getAnimations()) running.cancel();
  const lift = item.animate(
    { opacity: [opacity, 0], translate: ['0 0', '0 -45%'] },
    { duration: 180, easing: 'ease-in', fill: 'forwards' },
  );
  lift.onfinish = lift.oncancel = () => item.remove();
}

/** What is too long for one line takes several turns. */
function parts(list: HTMLElement, text: string): string[] {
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
