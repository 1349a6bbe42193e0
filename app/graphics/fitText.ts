import { directionOf } from './direction.ts';
import { leaveRoom } from './marks.ts';

/**
 * Writes a text so that it never leaves its room. `data-fit="width lines smallest"`: a width of 0 or below counts from
 * the end of the plate, and the lines are those of the full size: smaller ones may be more. In this order: full size;
 * narrower letters; a little smaller; more lines, where allowed, down to the smallest size in pixels; cut after a whole
 * word. Texts that are made to be large (`data-wrap`) take more lines first.
 */
export function fitText(element: HTMLElement, whole: string) {
  const text = whole.slice(0, MOST_LETTERS);
  const [room = 0, lines = 1, smallest = 0] = (element.dataset.fit ?? '').split(' ').map(Number);
  element.style.fontSize = '';
  element.dir = directionOf(text);
  element.lang = KANA.test(text) ? 'ja' : '';
  element.textContent = text;
  element.style.wordBreak = KOREAN.test(text) ? 'keep-all' : '';
  const designed = leaveRoom(element, text);
  const width = room > 0 ? room : roomInPlate(element) + room;
  const full = Number.parseFloat(getComputedStyle(element).fontSize);

  const largeFirst = 'wrap' in element.dataset;
  for (const [size, stretch] of largeFirst ? ONE_LINE.slice(0, 1) : ONE_LINE) {
    setType(element, full * size, stretch);
    if (element.offsetWidth <= width && !text.includes('\n')) return;
  }
  const height = heightOf(element, lines, designed) * full + 1;
  if (lines > 1) wrap(element, width, height, full, smallest || full * 0.84, largeFirst ? 100 : 94);
  else cut(element, () => element.offsetWidth > width);
}

/** More than any plate holds. To measure a script that was pasted into a name takes seconds, in which nothing moves. */
const MOST_LETTERS = 1500;
/** Its lines end between phrases, Korean ones between words, and Chinese ones anywhere. */
const KANA = /[\p{sc=Hiragana}\p{sc=Katakana}]/u;
const KOREAN = /\p{sc=Hangul}/u;
/** Nothing on air is smaller. */
const SMALLEST = 24;
const ONE_LINE = [
  [1, 100],
  [1, 94],
  [1, 88],
  [0.94, 88],
  [0.88, 86],
  [0.82, 84],
] as const;

function wrap(element: HTMLElement, width: number, room: number, full: number, smallest: number, stretch: number) {
  const plate = element.closest('.plate');
  const tooHigh = () => {
    const { paddingTop, paddingBottom } = getComputedStyle(element);
    const height = element.offsetHeight;
    const words = height - Number.parseFloat(paddingTop) - Number.parseFloat(paddingBottom);
    return words > room || (plate !== null && height + 20 > plate.clientHeight);
  };
  // A word is only broken where it is too long by itself, small and narrow.
  element.style.overflowWrap = 'normal';
  for (let size = full; ; size *= 0.92) {
    setType(element, Math.max(size, smallest), stretch, width);
    if (size <= smallest || (!tooHigh() && element.scrollWidth <= width)) break;
  }
  for (const narrow of [94, 88, 84]) {
    if (element.scrollWidth <= width) break;
    setType(element, smallest, Math.min(stretch, narrow), width);
  }
  element.style.overflowWrap = '';
  cut(element, tooHigh);
  // The box closes around the longest line.
  const words = document.createRange();
  words.selectNodeContents(element);
  const zoom = element.offsetWidth / element.getBoundingClientRect().width || 1;
  element.style.width = `${Math.ceil(words.getBoundingClientRect().width * zoom) + 1}px`;
}

/**
 * From the capitals of the first line to the feet of the last, in parts of the size. Tall marks may spread two lines; more
 * of them would leave the picture.
 */
function heightOf(element: HTMLElement, lines: number, designed: number): number {
  const spread = Number.parseFloat(element.style.lineHeight);
  return Math.max((lines - 1) * designed, (Math.min(lines, 2) - 1) * spread) + 0.75;
}

/** Whole words go first, letters only where a single word is too long. */
function cut(element: HTMLElement, over: () => boolean) {
  for (const granularity of ['word', 'grapheme'] as const) {
    if (!over()) return;
    const text = element.textContent;
    const ends = [...new Intl.Segmenter(undefined, { granularity }).segment(text)].map((part) => part.index);
    let fits = 0;
    for (let tooLong = ends.length; tooLong - fits > 1; ) {
      const middle = (fits + tooLong) >> 1;
      element.textContent = shortened(text, ends[middle]!);
      if (over()) tooLong = middle;
      else fits = middle;
    }
    element.textContent = shortened(text, ends[Math.max(fits, 1)] ?? text.length);
  }
}

function shortened(text: string, end: number): string {
  return `${text.slice(0, end).replace(/[\s\p{P}]+$/u, '')}…`;
}

function setType(element: HTMLElement, size: number, stretch: number, width?: number) {
  element.style.fontSize = `${Math.max(size, SMALLEST)}px`;
  element.style.fontStretch = `${stretch}%`;
  element.style.width = width === undefined ? 'max-content' : `${width}px`;
  element.style.whiteSpace = width === undefined ? 'pre' : 'pre-line';
}

function roomInPlate(element: HTMLElement): number {
  const plate = element.offsetParent as HTMLElement;
  return plate.clientWidth - element.offsetLeft;
}
