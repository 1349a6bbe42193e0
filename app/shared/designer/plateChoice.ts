import { withChanged, withLayers } from './arrange.ts';
import {
  CANVAS,
  type DesignerDocument,
  type DesignerDurations,
  type DesignerLayer,
  type DynamicBackground,
} from './document.ts';
import type { DesignerLayerState } from './layerState.ts';
import { comingAndGoing, newLayer } from './newLayer.ts';
import type { Scene } from './Scene.ts';
import { stateOf, tracksOf, withTracks, withValues } from './tracks.ts';

const SAFE_EDGE = 96;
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
  const look = { ...textLook(document, text), roundness: 0, fill: PLATE_FILL };
  const plain = newLayer(document, 'rect', look, { name: `${text.name} plate`, autoName: false });
  const hold = { ...plain.states.hold, opacity: 100 };
  const states = { start: hold, hold, end: hold };
  const plate = comingAndGoing({ ...plain, states, timelineKeyframes: [] }, 'plateWidthScale', 100, durations);
  const maxWidth = roomFrom(look.x);
  const settings = { enabled: true, targetLayerId: plate.id, maxWidth, overflow: 'auto-fit' } as const;
  const plated = withPlateSettings(document, text.id, settings);
  return withLayers(plated, [...plated.layers, plate]);
}

function textLook({ durations }: DesignerDocument, text: DesignerLayer) {
  const { x, y, width, height } = stateOf(text, { time: durations.start, durations });
  return { x, y, width, height };
}

/** Takes a rectangle that is there: the text moves into it, and it never gets smaller than it was. */
export function withPlate(document: DesignerDocument, text: DesignerLayer, rectangle: DesignerLayer): DesignerDocument {
  const { durations } = document;
  const { dynamicBackground } = text;
  if (!dynamicBackground) return document;
  const held = { time: durations.start, durations };
  const { x, y, width, height } = stateOf(rectangle, held);
  const { paddingX, paddingY, enabled } = dynamicBackground;
  const overflow = enabled ? dynamicBackground.overflow : 'auto-fit';
  const [minWidth, minHeight] = [Math.round(width), Math.round(height)];
  const maxWidth = Math.max(minWidth, roomFrom(x));
  const settings = { enabled: true, targetLayerId: rectangle.id, minWidth, minHeight, maxWidth, overflow };
  const moved = withChanged(document, [text.id], (layer) =>
    withValues(layer, { x: x + paddingX, y: y + paddingY }, held),
  );
  const plated = withPlateSettings(moved, text.id, settings);
  return withLayers(plated, plated.layers);
}

/** How wide something may get that begins here. */
const roomFrom = (x: number) => Math.round(Math.max(240, CANVAS.width - SAFE_EDGE - x));
