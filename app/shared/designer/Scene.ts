import { type Box, boxAround, middleOf, turned, turnedBox } from './boxes.ts';
import { CANVAS, type DesignerDocument, totalOf } from './document.ts';
import type { DesignerLayerState } from './layerState.ts';
import { type LayerStyle, styleOf } from './layerStyle.ts';
import { blurBetween, shutterOf } from './motionBlur.ts';
import {
  ALONG,
  findPlates,
  LINE_HEIGHT,
  layOutPlate,
  type Plate,
  type PlateLayout,
  rowOf,
  shownText,
  type TimedLayer,
  type Typesetting,
} from './plates.ts';
import { createLayerTimeline, type Span } from './timeline.ts';

/** Short enough to be smooth at 50 pictures a second; long movements are cut into no more than the most steps. */
const STEP_MS = 16;
const MOST_STEPS = 90;

/** A document as it looks at any time, with the texts that it shows now. */
export class Scene {
  readonly layers: TimedLayer[];
  readonly total: number;
  private readonly plates: Plate[];

  constructor(
    readonly document: DesignerDocument,
    private readonly typesetting: Typesetting,
    /** When it was taken out, if that was before its hold had ended. */
    outAt?: number,
  ) {
    const { layers, durations } = document;
    this.layers = layers.map((layer) => ({ ...layer, timeline: createLayerTimeline(layer, durations, outAt) }));
    this.total = totalOf(durations);
    this.plates = findPlates(this.layers);
  }

  /** What there is to read of a text. */
  textOf(layer: TimedLayer): string {
    return shownText(layer, this.typesetting.textOf(layer));
  }

  /** The state with which a layer is drawn: its own, unless a plate or its words decide. */
  stateAt(layer: TimedLayer, time: number): DesignerLayerState {
    const plate = this.plateOf(layer);
    if (!plate) return this.grown(layer, layer.timeline.stateAt(time));
    const layout = layOutPlate(plate, time, this.typesetting);
    return plate.text === layer ? layout.text : layout.rectangle;
  }

  /** The plate that a text or a rectangle belongs to, as it lies at this time. */
  plateAt(layer: TimedLayer, time: number): PlateLayout | undefined {
    const plate = this.plateOf(layer);
    return plate && layOutPlate(plate, time, this.typesetting);
  }

  /** Where the words of a text stand in the room that it has. */
  wordsOf(layer: TimedLayer, time: number): Box {
    const state = this.stateAt(layer, time);
    const { x, y, textAlign } = state;
    const words = this.sizeOfWords(layer, state);
    const [width, height] = [Math.min(state.width, words.width), Math.min(state.height, words.height)];
    return { width, height, x: x + ALONG[textAlign] * (state.width - width), y: y + (state.height - height) / 2 };
  }

  private sizeOfWords(layer: TimedLayer, { fontSize: size, fontWeight: weight, fontFamily }: DesignerLayerState) {
    const lines = this.textOf(layer).split('\n');
    const widths = lines.map((line) => this.typesetting.widthOf(line, { size, weight, family: fontFamily }));
    return { width: Math.max(...widths), height: lines.length * size * LINE_HEIGHT };
  }

  /** The state of a text whose box is to be as wide as its words at least. */
  private grown(layer: TimedLayer, state: DesignerLayerState): DesignerLayerState {
    if (!layer.growsWithText) return state;
    const more = Math.ceil(this.sizeOfWords(layer, state).width) + 2 * state.strokeWidth - state.width;
    if (more <= 0) return state;
    const { x, y } = turned({ x: more * (0.5 - ALONG[state.textAlign]), y: 0 }, state.rotation);
    return { ...state, x: state.x + x - more / 2, y: state.y + y, width: state.width + more };
  }

  /** What the layers take up of the picture, as far as there is something to see. */
  seenAt(time: number): Box | null {
    return boxAround(this.layers.flatMap((layer) => this.seenOf(layer, time) ?? []));
  }

  private seenOf(layer: TimedLayer, time: number): Box | undefined {
    const state = this.stateAt(layer, time);
    if (!layer.visible || layer.type === 'video' || !state.opacity) return;
    const isPlain = layer.type === 'text' && !state.strokeWidth;
    if (isPlain && !this.textOf(layer).trim()) return;
    const box = turnedBox(isPlain ? this.wordsOf(layer, time) : state, state.rotation, middleOf(state));
    return isInPicture(box) ? box : undefined;
  }

  styleAt(layer: TimedLayer, time: number, isMoving = false): LayerStyle {
    return styleOf(layer.type, this.stateAt(layer, time), isMoving && layer.motionBlur ? this.blurAt(layer, time) : 0);
  }

  /** When there is something to draw anew within a stretch, both ends included; nothing for a layer that stands still. */
  changesOf(layer: TimedLayer, from: number, to: number): number[] {
    const around = layer.motionBlur ? shutterOf(this.total) : 0;
    const spans = this.deciding(layer).flatMap(({ timeline }) => timeline.movesWithin(from, to));
    if (!spans.length) return [];
    const times = spans.flatMap((span) => stepsOf(span, around));
    const inside = times.filter((time) => time > from && time < to);
    return [...new Set([from, ...inside, to])].sort((one, other) => one - other);
  }

  changesWithin(from: number, to: number): boolean {
    return this.layers.some((layer) => this.changesOf(layer, from, to).length > 0);
  }

  private plateOf(layer: TimedLayer): Plate | undefined {
    return this.plates.find(({ text }) => text === layer) ?? this.plates.find(({ rectangle }) => rectangle === layer);
  }

  /** The layers whose timelines move this one. */
  private deciding(layer: TimedLayer): TimedLayer[] {
    const plate = this.plateOf(layer);
    return plate ? rowOf(plate).flatMap(({ text, rectangle }) => [text, rectangle]) : [layer];
  }

  /** Where the timeline may rest, a layer is sharp, and no movement beyond blurs it. */
  private blurAt(layer: TimedLayer, time: number): number {
    const { start, hold } = this.document.durations;
    const rests = [0, start, start + hold, this.total];
    if (rests.includes(time)) return 0;
    const shutter = shutterOf(this.total);
    const before = Math.max(time - shutter, ...rests.filter((rest) => rest < time));
    const after = Math.min(time + shutter, ...rests.filter((rest) => rest > time));
    return blurBetween(this.stateAt(layer, before), this.stateAt(layer, after), after - before);
  }
}

const isInPicture = ({ x, y, width, height }: Box) =>
  x + width > 0 && y + height > 0 && x < CANVAS.width && y < CANVAS.height;

/** Times on one grid for all properties, so that what moves together is drawn together. */
function stepsOf([start, end]: Span, around: number): number[] {
  const [first, last] = [start - around, end + around];
  const step = STEP_MS * Math.max(1, Math.ceil((last - first) / STEP_MS / MOST_STEPS));
  // What changes at one moment is still the old just before it.
  const times = [first, start - 0.5, start, end, last];
  for (let time = Math.ceil(first / step) * step; time < last; time += step) times.push(time);
  return times;
}
