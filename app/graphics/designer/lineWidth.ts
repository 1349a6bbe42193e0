/*
 * Turns a line and its font into a width through one canvas context, and keeps each result in a
 * map until it is forgotten or the map grows too large.
 */
import type { Font } from '../../shared/designer/plates.ts';
import { fontsFrom } from '../../shared/fontNames.ts';

const MOST_KNOWN = 2000;

/** Measures lines of text, each once; `forget` when a font has arrived. */
export function createLineMeasure() {
  const pen = document.createElement('canvas').getContext('2d');
  const known = new Map<string, number>();

  function measure(line: string, font: string): number {
    pen!.font = font;
    return pen!.measureText(line).width;
  }

  return {
    forget: () => known.clear(),
    widthOf(line: string, { size, weight, family }: Font): number {
      // Without a 2D context the width is estimated: ten characters at size 40 give 220.
      if (!pen) return line.length * size * 0.55;
      // A weight of 0 or NaN becomes 700; the canvas ignores a font it can't parse and would
      // measure with the one set before.
      const font = `${Math.round(weight) || 700} ${size}px ${fontsFrom(family)}`;
      const key = `${font}\n${line}`;
      if (known.size > MOST_KNOWN) known.clear();
      const width = known.get(key) ?? measure(line, font);
      known.set(key, width);
      return width;
    },
  };
}
