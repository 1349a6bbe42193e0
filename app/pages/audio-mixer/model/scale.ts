/** A fader's places in per cent of its way, by decibels. At the bottom there is silence. */
const SCALE: readonly [decibels: number, place: number][] = [
  [6, 100],
  [0, 82],
  [-6, 66],
  [-12, 52],
  [-20, 36],
  [-30, 20],
  [-60, 0],
];
export const MARKS = SCALE.map(([decibels, place]) => ({ place, text: place === 0 ? '−∞' : signed(decibels) }));

const TOP = 6;
const decibelsOf = (level: number) => 20 * Math.log10(level);

/** Between two marks, in proportion. */
function along(value: number, from: 0 | 1, to: 0 | 1): number {
  const at = SCALE.findIndex((mark) => mark[from] <= value);
  const low = SCALE[at] ?? SCALE.at(-1)!;
  const high = SCALE[at - 1] ?? low;
  const way = high[from] - low[from];
  return way > 0 ? low[to] + ((high[to] - low[to]) * (value - low[from])) / way : low[to];
}

export const placeOf = (gain: number): number =>
  gain > 0 ? Math.min(100, Math.max(0, along(decibelsOf(gain), 0, 1))) : 0;

export function gainAt(place: number): number {
  if (place <= 0) return 0;
  return 10 ** (Math.min(TOP, along(Math.min(100, place), 1, 0)) / 20);
}

/** Full scale stands at the top of a meter. */
export const heightOf = (peak: number): number => placeOf(peak * 10 ** (TOP / 20));

export const inDecibels = (gain: number): string => (gain > 0.001 ? `${signed(decibelsOf(gain), 1)} dB` : '−∞ dB');

function signed(value: number, digits = 0): string {
  const text = Math.abs(value).toFixed(digits);
  if (Number(text) === 0) return text;
  return `${value > 0 ? '+' : '−'}${text}`;
}
