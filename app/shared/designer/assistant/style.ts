import { isRecord } from '../../looseValues.ts';
import { DESIGNER_FONTS } from '../fonts.ts';
import { type DesignerLayerState, isColour, LAYER_STATE } from '../layerState.ts';

const NUMERIC_KEYS = [
  'x',
  'y',
  'width',
  'height',
  'rotation',
  'opacity',
  'strokeWidth',
  'roundness',
  'radius',
  'fontSize',
  'fontWeight',
] as const;
export const TEXT_KEYS = ['fill', 'stroke', 'fontFamily', 'textAlign'] as const;
/** What can't change little by little. */
const STILL_KEYS: readonly string[] = ['radius', 'fontFamily', 'textAlign'];

type NumericKey = (typeof NUMERIC_KEYS)[number];
export type StyleKey = NumericKey | (typeof TEXT_KEYS)[number];

/** How the assistant says what a layer looks like. */
export type AiStyle = Partial<Pick<DesignerLayerState, StyleKey>>;

/** The least and the most that the assistant may write. */
export const numericRanges = Object.fromEntries(
  NUMERIC_KEYS.map((key) => [key, LAYER_STATE[key].assistantRange!]),
) as Record<NumericKey, readonly [min: number, max: number]>;

const isNumeric = (key: string): key is NumericKey => Object.hasOwn(numericRanges, key);
export const isStyleKey = (key: unknown): key is StyleKey =>
  typeof key === 'string' && (isNumeric(key) || TEXT_KEYS.some((one) => one === key));

/** What is wrong with a style; empty when nothing is. */
export function faultOfStyle(style: unknown): string {
  if (!isRecord(style)) return 'must be a flat object of style keys';
  for (const [key, value] of Object.entries(style)) {
    const wanted = isStyleKey(key) ? wantedInstead(key, value) : 'absent: there is no such key';
    if (wanted) return `has ${key} ${JSON.stringify(value)}, which must be ${wanted}`;
  }
  return '';
}

function wantedInstead(key: StyleKey, value: unknown): string {
  if (isNumeric(key)) {
    const [min, max] = numericRanges[key];
    const fits = typeof value === 'number' && value >= min && value <= max;
    return fits ? '' : `a JSON number from ${min} to ${max}`;
  }
  if (key === 'fontFamily') return isFontName(value) ? '' : 'a plain font name';
  if (key === 'textAlign')
    return LAYER_STATE.textAlign.read(value as never, 'left') === value ? '' : 'left, center or right';
  return isColour(value) ? '' : '#RRGGBB or transparent';
}

const isFontName = (value: unknown) => typeof value === 'string' && /^[\p{L}\p{N}][\p{L}\p{N} _-]{0,99}$/u.test(value);

export const canMove = (key: string) => !STILL_KEYS.includes(key);

/** The look of a layer as the document has it: a font comes with its file, a radius is a share of the shorter side. */
export function lookOf(
  style: AiStyle,
  before: Pick<DesignerLayerState, 'width' | 'height'>,
): Partial<DesignerLayerState> {
  const { width, height } = { ...before, ...style };
  const { fontFamily, radius, roundness } = style;
  const font = fontFamily && DESIGNER_FONTS.find(({ family }) => family === fontFamily);
  return {
    ...style,
    ...(fontFamily && { fontFile: font ? font.file : '' }),
    ...(radius !== undefined &&
      roundness === undefined && { roundness: Math.min(100, (radius * 200) / Math.min(width, height)) }),
  };
}
