/*
 * Translates a layer's state into CSS values, all as strings. Shapes take their fill as a
 * background and their shadows on the box, while texts get a text shadow and extra room beyond
 * their clipped edges. Shadows, fades and colours are each put together by a helper, and what is
 * switched off becomes `none`. Nothing is kept between calls, so equal input gives equal styles.
 */
import { fontsFrom } from '../fontNames.ts';
import type { DesignerLayerState, LayerType } from './layerState.ts';

/** CSS properties as scripts name them. */
export type LayerStyle = Record<string, string>;

/**
 * The box aligns its content by flex, so `textAlign` is translated for `justifyContent` as well.
 */
const SIDES = { left: 'flex-start', center: 'center', right: 'flex-end' };
/**
 * In pixels; a blur up to this is left out as `none`.
 */
const VISIBLE_BLUR = 0.03;
/** A text is cut at the edges of its box, but not its accents, tails and shadows. */
const ACCENTS_EM = 0.3;

/** What makes a layer look as its state says; a moving one may be blurred, in pixels. */
export function styleOf(type: LayerType, state: DesignerLayerState, blur = 0): LayerStyle {
  const isText = type === 'text';
  const isShape = type === 'rect' || type === 'ellipse';
  const mask = fadeMask(state);
  // Roundness is a percentage of half the shorter side, hence the division by 200: 200 x 100 at 8
  // gives 4px, and at 100 gives 50px. A text of size 54 with a drop shadow 14 down and 28 blurred
  // may paint 0.3 * 54 + 42 = 58.2px past its box.
  return {
    left: px(state.x),
    top: px(state.y),
    width: px(state.width),
    height: px(state.height),
    transform: `rotate(${state.rotation}deg)`,
    filter: blur > VISIBLE_BLUR ? `blur(${blur.toFixed(2)}px)` : 'none',
    opacity: `${state.opacity / 100}`,
    backgroundColor: isShape ? state.fill : 'transparent',
    borderWidth: px(state.strokeWidth),
    borderColor: state.stroke,
    borderRadius: px((Math.min(state.width, state.height) * state.roundness) / 200),
    color: state.fill,
    fontSize: px(state.fontSize),
    fontWeight: `${Math.round(state.fontWeight) || 700}`,
    fontFamily: fontsFrom(state.fontFamily),
    textAlign: state.textAlign,
    justifyContent: SIDES[state.textAlign],
    boxShadow: isText ? 'none' : shadows(state, true),
    textShadow: isText ? shadows(state, false) : 'none',
    overflowClipMargin: isText ? px(ACCENTS_EM * state.fontSize + shadowReach(state)) : '0px',
    maskImage: mask,
    webkitMaskImage: mask,
  };
}

/**
 * Rounded to thousandths, which keeps long fractions out of the styles.
 */
const px = (length: number) => `${Math.round(length * 1000) / 1000}px`;

/** A text has no inside: its inner shadow lies behind it too, and neither can spread. */
function shadows(state: DesignerLayerState, ofBox: boolean): string {
  // CSS tells these lengths apart by position: x, y, blur, spread. A shadow that is off makes the
  // whole expression `false`.
  const drop = state.dropShadowEnabled && [
    px(state.dropShadowX),
    px(state.dropShadowY),
    px(Math.max(0, state.dropShadowBlur)),
    ofBox && px(state.dropShadowSpread),
    translucent(state.dropShadowColor, state.dropShadowOpacity),
  ];
  const inner = state.innerShadowEnabled && [
    ofBox && 'inset',
    px(state.innerShadowX),
    px(state.innerShadowY),
    px(Math.max(0, state.innerShadowBlur)),
    ofBox && px(state.innerShadowSpread),
    translucent(state.innerShadowColor, state.innerShadowOpacity),
  ];
  const list = [drop, inner].filter((shadow) => shadow !== false);
  // Drops the `false` that stands for `inset` or spread on a text. Zero lengths stay, because
  // "0px" is a string that isn't empty.
  return list.map((shadow) => shadow.filter(Boolean).join(' ')).join(', ') || 'none';
}

function shadowReach(state: DesignerLayerState): number {
  // The farther offset plus the blur is enough for every side; spread is left out, as only texts
  // use this.
  const drop = Math.max(Math.abs(state.dropShadowX), Math.abs(state.dropShadowY)) + state.dropShadowBlur;
  const inner = Math.max(Math.abs(state.innerShadowX), Math.abs(state.innerShadowY)) + state.innerShadowBlur;
  // The larger reach, not the sum: both shadows start from the same text.
  return Math.max(0, state.dropShadowEnabled ? drop : 0, state.innerShadowEnabled ? inner : 0);
}

function translucent(colour: string, opacity: number): string {
  // Anything but six hex digits, `transparent` included, counts as black.
  const hex = /^#[0-9a-f]{6}$/i.test(colour) ? colour : '#000000';
  // Two digits each after the #: #347ed9 gives 52, 126, 217.
  const [red, green, blue] = [1, 3, 5].map((at) => Number.parseInt(hex.slice(at, at + 2), 16));
  return `rgba(${red}, ${green}, ${blue}, ${Math.min(100, Math.max(0, opacity)) / 100})`;
}

/** Fades the edges out; the gradient runs towards the side that stays. */
function fadeMask({ fadeDirection, fadeAmount }: DesignerLayerState): string {
  // Below 50, so that the two inner stops of `bothEdges` never meet or swap: 49.5 leaves 49.5% and
  // 50.5%.
  const amount = Math.min(49.5, Math.max(0, fadeAmount));
  const oneEdge = `transparent 0%, #000 ${amount}%`;
  // An amount of 24 is opaque from 24% to 76%.
  const bothEdges = `${oneEdge}, #000 ${100 - amount}%, transparent 100%`;
  switch (fadeDirection) {
    case 'left':
      return `linear-gradient(to right, ${oneEdge})`;
    case 'right':
      return `linear-gradient(to left, ${oneEdge})`;
    case 'top':
      return `linear-gradient(to bottom, ${oneEdge})`;
    case 'bottom':
      return `linear-gradient(to top, ${oneEdge})`;
    case 'horizontal':
      return `linear-gradient(to right, ${bothEdges})`;
    case 'vertical':
      return `linear-gradient(to bottom, ${bothEdges})`;
    default:
      return 'none';
  }
}
