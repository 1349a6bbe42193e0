import { withChanged, withLayers, withOrder } from './arrange.ts';
import { type Box, middleOf } from './boxes.ts';
import {
  CANVAS,
  type DesignerDocument,
  type DesignerDurations,
  type DesignerLayer,
  type DynamicBackground,
} from './document.ts';
import type { DesignerLayerState } from './layerState.ts';
import { comingAndGoing, newLayer } from './newLayer.ts';
import { ALONG, growsBefore } from './plates.ts';
import type { Scene } from './Scene.ts';
import { type Moment, stateOf, tracksOf, withPathMoved, withTracks, withValues } from './tracks.ts';

const SAFE_EDGE = 96;
/** So far from the middle, a text is meant to be in the middle. */
const NEARLY = 8;
const MOST_PADDING = 500;
/** White stands out from it. */
const PLATE_FILL = '#1d2b53';

export const plateOf = ({ dynamicBackground }: DesignerLayer) =>
  (dynamicBackground?.enabled && dynamicBackground.targetLayerId) || '';

/** The text whose plate a rectangle is. */
export const textOn = ({ layers }: DesignerDocument, rectangle: DesignerLayer) =>
  layers.find((layer) => plateOf(layer) === rectangle.id);

export const withPlateSettings = (document: DesignerDocument, textId: string, settings: Partial<DynamicBackground>) =>
  withChanged(document, [textId], (layer) =>
    layer.dynamicBackground ? { ...layer, dynamicBackground: { ...layer.dynamicBackground, ...settings } } : layer,
  );

export const withoutPlate = (document: DesignerDocument, textId: string) =>
  withPlateSettings(document, textId, { enabled: false, targetLayerId: '', flowAfterTargetId: '' });

/** The document in which plates that lost their text since `before` stay as large as they were seen. */
export function withFreedPlates(document: DesignerDocument, before: Scene): DesignerDocument {
  const freed = before.layers.filter((layer) => textOn(before.document, layer) && !textOn(document, layer));
  let after = document;
  for (const plate of freed) {
    const seen = before.stateAt(plate, before.document.durations.start);
    after = withChanged(after, [plate.id], (layer) => freedPlate(layer, seen, document.durations));
  }
  return after;
}

const DECIDED_BY_TEXT = ['x', 'y', 'width', 'height', 'plateWidthScale', 'plateHeightScale'] as const;

/** What its text moved stands still, and it comes and goes like a new layer. */
function freedPlate(layer: DesignerLayer, seen: DesignerLayerState, durations: DesignerDurations): DesignerLayer {
  const tracks = tracksOf(layer, durations);
  for (const name of DECIDED_BY_TEXT) tracks.delete(name);
  const [x, y] = [Math.round(seen.x), Math.round(seen.y)];
  const [width, height] = [Math.max(1, Math.round(seen.width)), Math.max(1, Math.round(seen.height))];
  const held = { ...seen, x, y, width, height, plateWidthScale: 100, plateHeightScale: 100 };
  const still = withTracks(layer, tracks, durations, held);
  return tracks.has('opacity') ? still : comingAndGoing(still, 'opacity', held.opacity, durations);
}

/** A plate that opens behind the text and grows with it. */
export function withNewPlate(document: DesignerDocument, text: DesignerLayer): DesignerDocument {
  const { durations } = document;
  const words = stateOf(text, { time: durations.start, durations });
  const { x, y, width, height } = words;
  const look = { x, y, width, height, roundness: 0, fill: PLATE_FILL };
  const plain = newLayer(document, 'rect', look, { name: `${text.name} plate`, autoName: false });
  const hold = { ...plain.states.hold, opacity: 100 };
  const states = { start: hold, hold, end: hold };
  const plate = comingAndGoing({ ...plain, states, timelineKeyframes: [] }, 'plateWidthScale', 100, durations);
  const maxWidth = roomOf(text, words);
  const settings = { enabled: true, targetLayerId: plate.id, maxWidth, overflow: 'auto-fit' } as const;
  const plated = withPlateSettings(document, text.id, settings);
  return withLayers(plated, [...plated.layers, plate]);
}

/** Takes a rectangle that is there, which never gets smaller than it was. A text from elsewhere moves into it. */
export function withPlate(document: DesignerDocument, text: DesignerLayer, rectangle: DesignerLayer): DesignerDocument {
  const { durations } = document;
  const { dynamicBackground } = text;
  if (!dynamicBackground) return document;
  const held = { time: durations.start, durations };
  const [box, words] = [stateOf(rectangle, held), stateOf(text, held)];
  const { paddingX, middle } = { ...dynamicBackground, middle: middleOf(box).y, ...placeOn(box, words) };
  const whole = wholePlate(box, middle);
  const minWidth = Math.round(box.width);
  const to = { x: box.x + paddingX, y: middle - whole.height / 2 + dynamicBackground.paddingY };
  // Its room is the plate now: there it stands at a side or in the middle.
  const width = text.growsWithText ? Math.max(1, minWidth - 2 * paddingX) : words.width;
  const plated = withPlateSettings(document, text.id, {
    enabled: true,
    targetLayerId: rectangle.id,
    paddingX,
    minWidth,
    maxWidth: Math.max(minWidth, roomOf(text, { ...words, x: to.x, width })),
    minHeight: whole.height,
    ...(whole.edge && { plateOriginY: whole.edge }),
    overflow: dynamicBackground.enabled ? dynamicBackground.overflow : 'auto-fit',
  });
  const moved = withChanged(plated, [text.id], (layer) =>
    withPathMoved(withValues(layer, { width }, held), { x: to.x - words.x, y: to.y - words.y }, durations),
  );
  const opened = withChanged(moved, [rectangle.id], (layer) =>
    withValues(layer, { plateHeightScale: (100 * box.height) / whole.height }, held),
  );
  // What else was drawn on the rectangle stays in front of it.
  return withOrder(opened, [text.id], rectangle.id);
}

/** Where a text that lies on a rectangle has its words: how far from the side, and how far down. */
function placeOn(box: Box, { x, y, width, height, textAlign }: DesignerLayerState) {
  const [begin, middle] = [x + ALONG[textAlign] * width, y + height / 2];
  const isOnIt = begin >= box.x && begin <= box.x + box.width && middle > box.y && middle < box.y + box.height;
  if (!isOnIt) return null;
  const aside = textAlign === 'left' ? begin - box.x : box.x + box.width - begin;
  const isInMiddle = Math.abs(middle - middleOf(box).y) < NEARLY;
  return {
    ...(!isInMiddle && { middle }),
    ...(textAlign !== 'center' && { paddingX: Math.min(MOST_PADDING, Math.round(aside)) }),
  };
}

/** A text stands in the middle of its plate. Where it was drawn higher or lower, only a part of the plate is opened. */
function wholePlate({ y, height }: Box, middle: number) {
  const [above, below] = [middle - y, y + height - middle];
  const edge = above < below ? ('bottom' as const) : ('top' as const);
  return { height: Math.round(2 * Math.max(above, below)), edge: above === below ? null : edge };
}

/** How wide the plate of a text may get, from the side where that stands. */
function roomOf(text: DesignerLayer, words: DesignerLayerState): number {
  const before = growsBefore(text, words);
  const [left, right] = [words.x + words.width - SAFE_EDGE, CANVAS.width - SAFE_EDGE - words.x];
  const room = before === 0 ? right : before === 1 ? left : 2 * Math.min(left, right) - words.width;
  return Math.round(Math.max(240, room));
}

/** A text at another side of its room. Its plate gets as wide as there is room from there, unless it was told less. */
export function withAlign(
  document: DesignerDocument,
  text: DesignerLayer,
  textAlign: DesignerLayerState['textAlign'],
  moment: Moment,
): DesignerDocument {
  const words = stateOf(text, moment);
  const aligned = withChanged(document, [text.id], (layer) => withValues(layer, { textAlign }, moment));
  const plate = text.dynamicBackground;
  if (!text.growsWithText || !plate?.enabled) return aligned;
  const room = Math.max(plate.minWidth, roomOf(text, { ...words, textAlign }));
  const hadAllRoom = plate.maxWidth === Math.max(plate.minWidth, roomOf(text, words));
  return withPlateSettings(aligned, text.id, { maxWidth: hadAllRoom ? room : Math.min(plate.maxWidth, room) });
}
