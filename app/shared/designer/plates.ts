import type { Box } from './boxes.ts';
import type { DesignerLayer, DynamicBackground } from './document.ts';
import type { DesignerLayerState } from './layerState.ts';
import type { LayerTimeline } from './timeline.ts';

export interface TimedLayer extends DesignerLayer {
  timeline: LayerTimeline;
}

/** A text with the rectangle that is sized and placed around it. */
export interface Plate {
  text: TimedLayer;
  rectangle: TimedLayer;
  settings: DynamicBackground;
  /** The plate that this one stands behind in a row. */
  after?: Plate;
}

export interface PlateLayout {
  /** The whole plate, also while only a part of it is drawn. */
  full: Box;
  text: DesignerLayerState;
  rectangle: DesignerLayerState;
}

export interface Font {
  size: number;
  weight: number;
  family: string;
}

export interface Typesetting {
  /** The text that a layer shows now. */
  textOf(layer: DesignerLayer): string;
  widthOf(line: string, font: Font): number;
}

export const LINE_HEIGHT = 1.1;
const SMALLEST_FIT = 8;
/** Which part of the room left lies before what stands at this side. */
export const ALONG = { left: 0, top: 0, center: 0.5, right: 1, bottom: 1 };

/** Which part of what a plate grows by it gets before its text: the side where that stands keeps its place. */
export const growsBefore = ({ growsWithText }: DesignerLayer, { textAlign }: DesignerLayerState) =>
  growsWithText ? ALONG[textAlign] : 0;

/** The plates in the order of their texts. */
export function findPlates(layers: TimedLayer[]): Plate[] {
  const plates = layers.flatMap((text): Plate[] => {
    const settings = text.type === 'text' && text.dynamicBackground?.enabled && text.dynamicBackground;
    const rectangle = settings && layers.find(({ id, type }) => id === settings.targetLayerId && type === 'rect');
    return rectangle ? [{ text, rectangle, settings }] : [];
  });
  for (const plate of plates) {
    plate.after = plates.find((other) => other !== plate && other.rectangle.id === plate.settings.flowAfterTargetId);
  }
  return plates;
}

/** The plates that decide where this one stands, itself first; a row that comes back to itself ends there. */
export function rowOf(plate: Plate): Plate[] {
  const row: Plate[] = [];
  for (let next: Plate | undefined = plate; next && !row.includes(next); next = next.after) row.push(next);
  return row;
}

export function layOutPlate(plate: Plate, time: number, typesetting: Typesetting): PlateLayout {
  let before: PlateLayout | undefined;
  for (const each of rowOf(plate).reverse()) before = layOut(each, time, typesetting, before?.full);
  return before!;
}

function layOut(plate: Plate, time: number, typesetting: Typesetting, before: Box | undefined): PlateLayout {
  const { settings } = plate;
  const text = plate.text.timeline.stateAt(time);
  const rectangle = plate.rectangle.timeline.stateAt(time);
  const { fontSize, width, height } = measure(plate.text, text, settings, typesetting);
  const [across, down] = [Math.max(0, settings.paddingX), Math.max(0, settings.paddingY)];
  const more = width - (text.width + 2 * across);
  const full = { x: text.x - across - growsBefore(plate.text, text) * more, y: text.y - down, width, height };
  if (before && settings.flowAxis === 'y') full.y = before.y + before.height + settings.flowGap;
  else if (before) full.x = before.x + before.width + settings.flowGap;
  return {
    full,
    text: {
      ...text,
      x: full.x + across,
      y: full.y + down,
      width: Math.max(1, width - 2 * across),
      height: Math.max(1, height - 2 * down),
      fontSize,
    },
    rectangle: { ...rectangle, ...drawnPart(full, settings, isScaledByText(plate) ? text : rectangle) },
  };
}

/** While it opens or closes, a plate grows out of its origin. */
function drawnPart(full: Box, settings: DynamicBackground, scales: DesignerLayerState): Box {
  const width = full.width * fraction(scales.plateWidthScale);
  const height = full.height * fraction(scales.plateHeightScale);
  const fromLeft = ALONG[settings.plateOriginX || settings.anchor || 'left'];
  const fromTop = ALONG[settings.plateOriginY || 'center'];
  return {
    x: full.x + fromLeft * (full.width - width),
    y: full.y + fromTop * (full.height - height),
    width,
    height,
  };
}

const fraction = (percent: number) => Math.min(100, Math.max(0, percent)) / 100;

/** The plate's own keyframes open and close it, unless only those of its text do. */
const isScaledByText = ({ text, rectangle }: Plate) => !touchesScale(rectangle) && touchesScale(text);

function touchesScale({ timelineKeyframes }: DesignerLayer): boolean {
  const scales = ['plateWidthScale', 'plateHeightScale'] as const;
  return timelineKeyframes.some(({ properties, state }) =>
    scales.some((scale) => properties.includes(scale) || state[scale] !== 100),
  );
}

function measure(layer: DesignerLayer, state: DesignerLayerState, settings: DynamicBackground, by: Typesetting) {
  const font = { size: Math.max(1, state.fontSize), weight: state.fontWeight, family: state.fontFamily };
  const lines = shownText(layer, by.textOf(layer)).split('\n');
  const widest = (size: number) => Math.max(1, ...lines.map((line) => by.widthOf(line || ' ', { ...font, size })));
  const [across, down] = [2 * Math.max(0, settings.paddingX), 2 * Math.max(0, settings.paddingY)];
  const maxWidth = Math.max(settings.minWidth, settings.maxWidth);
  const room = Math.max(1, maxWidth - across);
  const natural = widest(font.size);
  const isTooWide = settings.overflow === 'auto-fit' && natural > room;
  const fontSize = isTooWide ? Math.max(SMALLEST_FIT, Math.floor((font.size * room) / natural)) : font.size;
  const textWidth = isTooWide ? widest(fontSize) : natural;
  return {
    fontSize,
    width: Math.min(maxWidth, Math.max(settings.minWidth, Math.ceil(textWidth + across))),
    height: Math.max(settings.minHeight, Math.ceil(lines.length * fontSize * LINE_HEIGHT + down)),
  };
}

/** What there is to see of a text: on a plate that cuts it short, its first line. */
export function shownText({ dynamicBackground }: DesignerLayer, text: string): string {
  const written = text.replaceAll('\r', '');
  return isCutShort(dynamicBackground) ? written.split('\n', 1)[0]! : written;
}

export const isCutShort = (plate: DynamicBackground | null) => Boolean(plate?.enabled && plate.overflow === 'ellipsis');
