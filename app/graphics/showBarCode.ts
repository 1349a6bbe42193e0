import { barCode } from './barCode.ts';
import { empty } from './endless.ts';

/** Without so much light before and behind them bars aren't found. */
const MARGIN = 10;
/** Pixels of the narrowest bar: what a telephone three metres away from a television needs, and the least it reads at all. */
const WANTED = 7;
const LEAST = 2;

/** Fills an element with the bars that say a text, within a width in pixels; it stays empty when they can't. */
export function showBarCode(element: HTMLElement, text: string, room: number) {
  empty(element);
  const widths = text ? barCode(text) : [];
  const length = widths.reduce((sum, width) => sum + width, 2 * MARGIN);
  const pixels = Math.min(WANTED, room / length);
  if (!widths.length || pixels < LEAST) return;
  let x = MARGIN;
  const bars = widths.map((width, i) => {
    x += width;
    return i % 2 ? '' : `<path d="M${x - width} 0h${width}v1h-${width}z"/>`;
  });
  const box = `width="${length * pixels}" viewBox="0 0 ${length} 1" preserveAspectRatio="none"`;
  element.innerHTML = `<svg ${box}>${bars.join('')}</svg>`;
}
