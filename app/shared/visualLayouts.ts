import { recordOf } from './looseValues.ts';
import type { Destination } from './switchers.ts';

/** A box of a layout on the picture; all four are shares of its width and height. */
interface Box {
  x: number;
  y: number;
  width: number;
  height: number;
}

export interface VisualLayout {
  id: string;
  name: string;
  /** Where the first and the second source stand; the second lies in front. */
  boxes: [Box, Box];
}

const box = (x: number, y: number, width: number, height: number): Box => ({ x, y, width, height });

/** The layouts that Torva builds itself on any switcher that can. */
export const layouts: VisualLayout[] = [
  { id: 'side-by-side', name: 'Side by side', boxes: [box(0.04, 0.28, 0.44, 0.44), box(0.52, 0.28, 0.44, 0.44)] },
  { id: 'large-small', name: 'Large, small', boxes: [box(0.04, 0.15, 0.62, 0.62), box(0.62, 0.52, 0.34, 0.34)] },
  { id: 'halves', name: 'Two halves', boxes: [box(0, 0, 0.5, 1), box(0.5, 0, 0.5, 1)] },
];

/** What a page asks for. Sources are ids of the switcher's `layoutSources`. */
export interface LayoutRequest {
  layout: string;
  destination: Destination;
  /** The M/E of a TriCaster to build it on; any free one when it is missing. */
  output?: string;
  sources: { input1: string; input2: string };
  background: string;
  /** The names of the sources, for messages. */
  sourceLabels?: Record<string, string>;
}

/** A saved composition of a TriCaster with sources for its layers. */
export interface PipStateRequest {
  pipState: string;
  destination: Destination;
  /** The M/E to build it on; when it is missing the one that has the composition, or an equal one out of sight. */
  output?: string;
  /** `input1`, `input2` … in the order of the state's `inputRows`. */
  sources: Record<string, string>;
  background: string;
  sourceLabels?: Record<string, string>;
}

/** How one source has to be scaled, cropped and placed. */
export interface LayoutArea {
  id: 'area1' | 'area2';
  /** Its box on the picture, in pixels. */
  source: Box;
  centerX: number;
  centerY: number;
  /** Shares of the full size, always equal: no switcher that we know distorts. */
  scaleX: number;
  scaleY: number;
  /** What is cut from each side, as shares of the source. */
  crop: Record<'left' | 'right' | 'top' | 'bottom', number>;
}

export interface VisualLayoutModel {
  layout: string;
  destination: string;
  output?: string;
  sources: { input1: string; input2: string };
  background: string;
  sourceLabels: Record<string, string>;
  geometry: { resolution: { width: number; height: number }; areas: LayoutArea[] };
  /** Commands recorded for a device that needs its own. */
  adapter?: { profile?: unknown; recipes?: unknown };
}

const RESOLUTION = { width: 1920, height: 1080 };

/** A request as whoever plans its commands reads it. */
export function normalize(request: unknown): VisualLayoutModel {
  const { layout, destination, output, sources, background, sourceLabels, adapter } = recordOf(request);
  const { input1, input2 } = recordOf(sources);
  const boxes = layouts.find(({ id }) => id === layout)?.boxes ?? [];
  return {
    layout: textOf(layout),
    destination: textOf(destination),
    ...(output !== undefined && output !== '' && { output: textOf(output) }),
    sources: { input1: textOf(input1), input2: textOf(input2) },
    background: textOf(background),
    sourceLabels: Object.fromEntries(Object.entries(recordOf(sourceLabels)).map(([key, name]) => [key, textOf(name)])),
    geometry: {
      resolution: RESOLUTION,
      areas: boxes.map((area, index) => areaOf(area, index === 0 ? 'area1' : 'area2')),
    },
    ...(adapter !== undefined && { adapter: recordOf(adapter) }),
  };
}

/** The source fills its box: it is scaled evenly, and what stands out is cropped on both sides alike. */
function areaOf({ x, y, width, height }: Box, id: LayoutArea['id']): LayoutArea {
  const scale = Math.max(width, height);
  const aside = (1 - width / scale) / 2;
  const above = (1 - height / scale) / 2;
  const { width: w, height: h } = RESOLUTION;
  return {
    id,
    source: { x: x * w, y: y * h, width: width * w, height: height * h },
    centerX: (x + width / 2) * w,
    centerY: (y + height / 2) * h,
    scaleX: scale,
    scaleY: scale,
    crop: { left: aside, right: aside, top: above, bottom: above },
  };
}

const textOf = (value: unknown): string =>
  typeof value === 'string' || typeof value === 'number' ? String(value).trim() : '';
