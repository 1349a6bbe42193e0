import type { TimedLayer } from '../../shared/designer/plates.ts';
import type { TextAnimation } from '../../shared/designer/textAnimation.ts';

/** A piece of a text that comes and goes by itself. */
export interface TextUnit {
  element: HTMLElement;
  /** Its place in the row of pieces, and how many there are. */
  index: number;
  count: number;
}

/** How texts arrive piece by piece. */
export interface TextRuntime {
  /** Writes the text in pieces, as they are at this progress in percent. */
  apply(element: HTMLElement, text: string, setting: TextAnimation, progress: number): void;
  units(element: HTMLElement, setting: TextAnimation): TextUnit[];
  /** How a piece moves within a stretch of the timeline; empty for one that doesn't. */
  rangeFrames(layer: TimedLayer, unit: TextUnit, fromTime: number, toTime: number): Keyframe[];
  progressAt(layer: TimedLayer, time: number): number;
}

/** Pieces that are on their way at once. */
const TOGETHER = 6;
const RISE_EM = 0.45;
const MOST_UNITS = 200;
const STEP_MS = 16;
const MOST_STEPS = 180;

const textUnits: TextRuntime = {
  apply(element, text, setting, progress) {
    const pieces = piecesOf(text, setting);
    element.replaceChildren(...pieces.map((piece) => (piece.trim() ? unitOf(piece) : piece)));
    for (const unit of textUnits.units(element, setting)) {
      Object.assign(unit.element.style, styleOf(arrivedPart(unit, progress)));
    }
  },

  units(element) {
    const found = [...element.querySelectorAll<HTMLElement>('.unit')];
    return found.map((unit, index) => ({ element: unit, index, count: found.length }));
  },

  rangeFrames(layer, unit, fromTime, toTime) {
    const parts = progressWithin(layer, fromTime, toTime).map((progress) => arrivedPart(unit, progress));
    if (parts.every((part) => part === parts[0])) return [];
    const last = parts.length - 1;
    return parts.flatMap((part, i) => {
      const isNeeded = i === 0 || i === last || part !== parts[i - 1] || part !== parts[i + 1];
      return isNeeded ? [{ offset: i / last, ...styleOf(part) }] : [];
    });
  },

  progressAt: (layer, time) => layer.timeline.stateAt(time).textProgress,
};

/** Letters, or words; of a long text, several at a time. */
function piecesOf(text: string, { by }: TextAnimation): string[] {
  const pieces =
    by === 'word'
      ? text.split(/(\s+)/).filter(Boolean)
      : [...new Intl.Segmenter().segment(text)].map((it) => it.segment);
  const size = Math.ceil(pieces.length / MOST_UNITS);
  if (size < 2) return pieces;
  return Array.from({ length: Math.ceil(pieces.length / size) }, (_, i) =>
    pieces.slice(i * size, (i + 1) * size).join(''),
  );
}

function unitOf(piece: string): HTMLElement {
  return Object.assign(document.createElement('span'), { className: 'unit', textContent: piece });
}

/** 0 until a piece sets out, 1 once it is there. */
function arrivedPart({ index, count }: TextUnit, progress: number): number {
  const part = ((progress / 100) * (count + TOGETHER) - index) / TOGETHER;
  return Math.min(1, Math.max(0, part));
}

/** Moved without a box of its own, a letter keeps its distance to the next. */
const styleOf = (part: number) => ({ opacity: `${part}`, top: `${(1 - part) * RISE_EM}em` });

let latest: { layer: TimedLayer; from: number; to: number; progress: number[] } | undefined;

/** The same for all pieces of a text, which ask for it one after the other. */
function progressWithin(layer: TimedLayer, from: number, to: number): number[] {
  if (latest?.layer === layer && latest.from === from && latest.to === to) return latest.progress;
  const steps = Math.min(MOST_STEPS, Math.max(1, Math.ceil((to - from) / STEP_MS)));
  const progress = Array.from({ length: steps + 1 }, (_, i) =>
    textUnits.progressAt(layer, from + ((to - from) * i) / steps),
  );
  latest = { layer, from, to, progress };
  return progress;
}

export default textUnits;
