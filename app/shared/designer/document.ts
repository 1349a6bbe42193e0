import type { DesignerLayerState, LayerType } from './layerState.ts';
import type { TextAnimation } from './textAnimation.ts';

/** The scene that somebody draws in the designer, and that its graphic plays. Times are milliseconds from the start. */
export interface DesignerDocument {
  version: 1;
  name: string;
  description: string;
  width: 1920;
  height: 1080;
  background: 'transparent';
  /** Where the graphic's placement point lay while it was designed. */
  sourcePlacement: DesignerPlacement;
  durations: DesignerDurations;
  /** In the order of painting: a later one covers an earlier one. */
  layers: DesignerLayer[];
  groups: DesignerGroup[];
}

export interface DesignerPlacement {
  x: number;
  y: number;
  origin: 'top-left' | 'top-right' | 'bottom-left' | 'bottom-right' | 'center';
}

/** The intro, how long the hold moves, and the outro. */
export interface DesignerDurations {
  start: number;
  hold: number;
  end: number;
}

export type Segment = keyof DesignerDurations;
/** x1, y1, x2, y2 of a cubic curve from (0,0) to (1,1). */
export type Easing = [number, number, number, number];

/** Every layer has every field; what its type has no use for is empty. */
export interface DesignerLayer {
  id: string;
  name: string;
  autoName: boolean;
  type: LayerType;
  visible: boolean;
  motionBlur: boolean;
  content: string;
  textAnimation: TextAnimation | null;
  imageSrc: string;
  referenceVideo: ReferenceVideo | null;
  templateSrc: string;
  templateManifestUrl: string;
  templateFields: TemplateLayerField[];
  sourceTemplateName: string;
  /** Whether the text is a data field of the graphic, called `fieldName`. */
  editableField: boolean;
  fieldName: string;
  /** Longer words make a text's box wider, away from the side at which they stand; else they are cut at its edges. */
  growsWithText?: true;
  dynamicBackground: DynamicBackground | null;
  states: Record<Segment, DesignerLayerState>;
  /** Which properties the page shows for each state. */
  keyframes: Record<Segment, string[]>;
  timelineKeyframes: DesignerKeyframe[];
  easing: { start: Easing; end: Easing };
}

export interface DesignerKeyframe {
  id: string;
  time: number;
  state: DesignerLayerState;
  /** What the keyframe sets; an empty list sets everything. */
  properties: string[];
  /** The curve towards the next keyframe. */
  easing: Easing;
  label: string;
}

/** Footage that one draws over: it stays in the document and is no part of the graphic. */
export interface ReferenceVideo {
  mediaId: string;
  connectionId: string;
  path: string;
  filename: string;
  preserveAlpha: boolean;
  sourceDuration: number;
  start: number;
  trimStart: number;
  trimEnd: number;
}

/** A data field that a template layer hands on to the graphic it shows. */
export interface TemplateLayerField {
  name: string;
  title: string;
  type: 'string' | 'number' | 'boolean';
  default: string | number | boolean;
}

/** A rectangle that is sized and placed around a text while it plays: the text's plate. */
export interface DynamicBackground {
  enabled: boolean;
  targetLayerId: string;
  /** The rectangle of another plate, after which this one stands. */
  flowAfterTargetId: string;
  flowAxis: 'x' | 'y';
  flowGap: number;
  /** Empty: like `anchor`. */
  plateOriginX: '' | 'left' | 'center' | 'right';
  plateOriginY: 'top' | 'center' | 'bottom';
  paddingX: number;
  paddingY: number;
  minWidth: number;
  maxWidth: number;
  minHeight: number;
  overflow: 'auto-fit' | 'wrap' | 'ellipsis';
  anchor: 'left' | 'center' | 'right';
  followAnimation: boolean;
}

export interface DesignerGroup {
  id: string;
  name: string;
  ids: string[];
}

export const CANVAS = { width: 1920, height: 1080 } as const;
export const SEGMENTS = ['start', 'hold', 'end'] as const;
export const MOST_LAYERS = 100;
export const DEFAULT_DURATIONS: Readonly<DesignerDurations> = { start: 600, hold: 3000, end: 500 };
export const DEFAULT_EASING: Readonly<Easing> = [0.22, 0.8, 0.22, 1];
export const DYNAMIC_BACKGROUND_DEFAULTS: Readonly<DynamicBackground> = {
  enabled: false,
  targetLayerId: '',
  flowAfterTargetId: '',
  flowAxis: 'x',
  flowGap: 0,
  plateOriginX: '',
  plateOriginY: 'center',
  paddingX: 32,
  paddingY: 14,
  minWidth: 240,
  maxWidth: 900,
  minHeight: 64,
  overflow: 'wrap',
  anchor: 'left',
  followAnimation: true,
};

export const totalOf = ({ start, hold, end }: DesignerDurations) => Math.max(1, start + hold + end);

/** The placement has its own key in a graphic's data, and `__proto__` is none that a value can be stored under. */
export const isFieldName = (name: string) => /^[a-z_][\w-]{0,63}$/i.test(name) && !isReservedField(name);
export const isReservedField = (name: string) => name === 'placement' || name === '__proto__';
