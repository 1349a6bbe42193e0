import { asText, limited } from '../looseValues.ts';

export const LAYER_TYPES = ['rect', 'ellipse', 'text', 'image', 'template', 'video'] as const;
export type LayerType = (typeof LAYER_TYPES)[number];

/** How a layer looks at one moment. */
export interface DesignerLayerState {
  x: number;
  y: number;
  width: number;
  height: number;
  rotation: number;
  opacity: number;
  textProgress: number;
  fill: string;
  stroke: string;
  strokeWidth: number;
  radius: number;
  /** Percent of the half of the shorter side. */
  roundness: number;
  fontSize: number;
  fontWeight: number;
  fontFamily: string;
  fontFile: string;
  textAlign: 'left' | 'center' | 'right';
  plateWidthScale: number;
  plateHeightScale: number;
  dropShadowEnabled: boolean;
  dropShadowX: number;
  dropShadowY: number;
  dropShadowBlur: number;
  dropShadowSpread: number;
  dropShadowColor: string;
  dropShadowOpacity: number;
  innerShadowEnabled: boolean;
  innerShadowX: number;
  innerShadowY: number;
  innerShadowBlur: number;
  innerShadowSpread: number;
  innerShadowColor: string;
  innerShadowOpacity: number;
  fadeDirection: 'none' | 'left' | 'right' | 'top' | 'bottom' | 'horizontal' | 'vertical';
  fadeAmount: number;
}

export type StateProperty = keyof DesignerLayerState;
type Range = readonly [min: number, max: number];

interface StateField<Value> {
  default: Value | ((type: LayerType) => Value);
  read: (value: unknown, fallback: Value) => Value;
  /** A keyframe that lacks it takes the default, where others take the value of the hold. */
  ownInKeyframes?: true;
  range?: Range;
  /** What the assistant may write, where it may. */
  assistantRange?: Range;
  choices?: readonly Value[];
}

const POSITION: Range = [-100_000, 100_000];
const PERCENT: Range = [0, 100];

const SWITCH: StateField<boolean> = { default: false, read: (value) => value === true, ownInKeyframes: true };

/** All there is to know about each property of a layer, in the order of the document. */
export const LAYER_STATE: { readonly [Name in StateProperty]: StateField<DesignerLayerState[Name]> } = {
  x: number(POSITION, 0, [-20_000, 20_000]),
  y: number(POSITION, 0, [-20_000, 20_000]),
  width: number([1, 10_000], 100, [1, 10_000]),
  height: number([1, 10_000], 100, [1, 10_000]),
  rotation: number([-36_000, 36_000], 0, [-3600, 3600]),
  opacity: number(PERCENT, 100, PERCENT),
  textProgress: { ...number(PERCENT, 100), ownInKeyframes: true },
  fill: colour((type) => (type === 'text' ? '#ffffff' : type === 'template' ? 'transparent' : '#347ed9')),
  stroke: colour('#ffffff'),
  strokeWidth: number(PERCENT, 0, PERCENT),
  radius: number([0, 5000], 0, [0, 1000]),
  roundness: number(PERCENT, (type) => (type === 'ellipse' ? 100 : 8), PERCENT),
  fontSize: number([1, 1000], 54, [1, 500]),
  fontWeight: number([100, 900], 700, [100, 900]),
  fontFamily: { default: 'Inter', read: fontFamily },
  fontFile: { default: '', read: fontFile, ownInKeyframes: true },
  textAlign: choice(['left', 'center', 'right']),
  plateWidthScale: number(PERCENT, 100),
  plateHeightScale: number(PERCENT, 100),
  dropShadowEnabled: SWITCH,
  dropShadowX: number([-2000, 2000], 0),
  dropShadowY: number([-2000, 2000], 14),
  dropShadowBlur: number([0, 500], 28),
  dropShadowSpread: number([-500, 500], 0),
  dropShadowColor: colour('#000000'),
  dropShadowOpacity: number(PERCENT, 45),
  innerShadowEnabled: SWITCH,
  innerShadowX: number([-2000, 2000], 0),
  innerShadowY: number([-2000, 2000], 4),
  innerShadowBlur: number([0, 500], 12),
  innerShadowSpread: number([-500, 500], 0),
  innerShadowColor: colour('#000000'),
  innerShadowOpacity: number(PERCENT, 38),
  fadeDirection: choice(['none', 'left', 'right', 'top', 'bottom', 'horizontal', 'vertical']),
  fadeAmount: number([0, 49.5], 24),
};

export const STATE_PROPERTIES = Object.keys(LAYER_STATE) as StateProperty[];

/** What a layer of this type has where nobody set anything. */
export const defaultState = (type: LayerType): DesignerLayerState => eachProperty((name) => defaultOf(name, type));

/** A state as it can be played: what is absent or unusable takes the fallback's value. */
export function readState(input: Record<string, unknown>, fallback: DesignerLayerState): DesignerLayerState {
  return eachProperty((name) => readProperty(name, input[name], fallback));
}

/** What a keyframe has where it says nothing itself. */
export function inheritedState(hold: DesignerLayerState, type: LayerType): DesignerLayerState {
  return eachProperty((name) => (LAYER_STATE[name].ownInKeyframes ? defaultOf(name, type) : hold[name]));
}

function eachProperty(valueFor: (name: StateProperty) => unknown): DesignerLayerState {
  return Object.fromEntries(STATE_PROPERTIES.map((name) => [name, valueFor(name)])) as unknown as DesignerLayerState;
}

function defaultOf<Name extends StateProperty>(name: Name, type: LayerType): DesignerLayerState[Name] {
  const field: StateField<DesignerLayerState[Name]> = LAYER_STATE[name];
  return typeof field.default === 'function' ? field.default(type) : field.default;
}

function readProperty<Name extends StateProperty>(name: Name, value: unknown, fallback: DesignerLayerState) {
  const field: StateField<DesignerLayerState[Name]> = LAYER_STATE[name];
  return field.read(value, fallback[name]);
}

function number(range: Range, standard: StateField<number>['default'], assistantRange?: Range): StateField<number> {
  return {
    default: standard,
    range,
    assistantRange,
    read: (value, fallback) => limited(value, ...range, fallback),
  };
}

function colour(standard: StateField<string>['default']): StateField<string> {
  return { default: standard, read: (value, fallback) => (isColour(value) ? value : fallback) };
}

export const isColour = (value: unknown): value is string =>
  typeof value === 'string' && /^(?:#[0-9a-f]{6}|transparent)$/i.test(value);

function choice<Value extends string>(choices: readonly [Value, ...Value[]]): StateField<Value> {
  return {
    default: choices[0],
    choices,
    read: (value, fallback) => choices.find((one) => one === value) ?? fallback,
  };
}

function fontFamily(value: unknown, fallback: string): string {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what has to go
  const name = (asText(value) || fallback).replace(/[\u0000-\u001f<>]/g, '');
  return name.slice(0, 100) || 'Inter';
}

/** A file of the fonts folder or of an account's own in it, never a way out of it. */
function fontFile(value: unknown): string {
  return typeof value === 'string' && /^(?:user_\d+\/)?[\w.-]+$/.test(value) ? value : '';
}
