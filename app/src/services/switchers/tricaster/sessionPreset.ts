import type { Destination, PresetInputRow } from '../../../../shared/switchers.ts';
import { type Tag, tagsIn } from './tags.ts';

const ROWS = ['a', 'b', 'c', 'd'];
/** How far from the middle a layer counts as left, right, top or bottom. */
const ASIDE = 0.15;

/** A composition as a preset file of the TriCaster's session has it. */
export interface SessionPreset {
  label: string;
  inputRows: PresetInputRow[];
  backgroundRow: string;
  backgroundLayer?: number;
  channelState: Destination;
  /** Equal for the same composition saved on two M/Es. */
  layoutSignature: string;
}

interface Layer {
  row: string;
  layer?: number;
  x: number;
  y: number;
  scale: number;
  z: number;
  crop: number[];
  channel?: Destination;
}

/** Null for a file that is no preset, or whose layers are no composition. */
export function parseTricasterSessionPreset(xml: string): SessionPreset | null {
  const tags = tagsIn(xml).filter(({ isEnd }) => !isEnd);
  const isPreset = tags.some(({ name, text }) => name === 'configmode' && /^\s*liveset\s*$/i.test(text));
  if (!isPreset) return null;
  const overlays = overlayLayers(tags);
  const layers = overlays.length > 1 ? overlays : keyLayers(tags);
  if (layers.length < 2) return null;
  const [background, ...others] = layers.toSorted((a, b) => a.z - b.z || b.scale - a.scale);
  const inputs = others.sort((a, b) => a.x - b.x || a.y - b.y);
  const label = tags.map(({ attributes }) => attributes.MemPresetDisplayName).find((name) => name !== undefined);
  return {
    label: (label ?? '').trim(),
    inputRows: inputs.map((input) => ({
      row: input.row,
      ...(input.layer !== undefined && { layer: input.layer }),
      label: describePresetLayer(input, inputs.length),
    })),
    backgroundRow: background!.row,
    ...(background!.layer !== undefined && { backgroundLayer: background!.layer }),
    channelState: background!.channel ?? inputs[0]!.channel ?? 'program',
    layoutSignature: signatureOf(layers),
  };
}

/** Where an input stands, in the operator's words. */
export function describePresetLayer({ x, y }: { x: number; y: number }, count: number): string {
  if (count === 1) return 'Input';
  const across = x < -ASIDE ? 'Left' : x > ASIDE ? 'Right' : 'Center';
  return across + (y < -ASIDE ? ' top' : y > ASIDE ? ' bottom' : '');
}

/** Each overlay is followed by its fader and its position. */
function overlayLayers(tags: Tag[]): Layer[] {
  return followed(tags, ['overlay'], 'tbar', 'position').flatMap(([overlay, fader, place]) => {
    const slot = Number(overlay.attributes.z_order_position || Number.NaN);
    if (!(slot in ROWS) || !(numberOf(fader.attributes.position) > 0)) return [];
    const { offset_x, offset_y, scale_x, layer_priority, crop_left, crop_right, crop_top, crop_bottom } =
      place.attributes;
    return {
      row: ROWS[slot]!,
      layer: slot + 1,
      x: numberOf(offset_x),
      y: numberOf(offset_y),
      scale: numberOf(scale_x, 1),
      z: numberOf(layer_priority),
      crop: [crop_left, crop_right, crop_top, crop_bottom].map((side) => numberOf(side)),
      channel: /^true$/i.test(overlay.attributes.show_on_preview ?? '') ? 'preview' : 'program',
    };
  });
}

function keyLayers(tags: Tag[]): Layer[] {
  return followed(tags, ['dsk1', 'dsk2', 'dsk3', 'dsk4'], 'dsk', 'positioning').flatMap(([key, , place]) => {
    const { isPositioningEnabled, offsetX, offsetY, scaleH, zindex } = place.attributes;
    if (!/^true$/i.test(isPositioningEnabled ?? '')) return [];
    const row = ROWS[Number(key.name.slice(3)) - 1]!;
    return {
      row,
      x: numberOf(offsetX),
      y: numberOf(offsetY),
      scale: numberOf(scaleH, 1),
      z: numberOf(zindex),
      crop: [],
    };
  });
}

/** Every tag of the first names with the next tag of the second name, and the next of the third after that. */
function followed(tags: Tag[], first: string[], second: string, third: string): [Tag, Tag, Tag][] {
  const found: Tag[][] = [];
  let group: Tag[] = [];
  for (const tag of tags) {
    if (![first, [second], [third]][group.length]!.includes(tag.name)) continue;
    group.push(tag);
    if (group.length < 3) continue;
    found.push(group);
    group = [];
  }
  return found as [Tag, Tag, Tag][];
}

/** Saved numbers of the same composition differ by tiny amounts. */
function signatureOf(layers: Layer[]): string {
  const ordered = layers.toSorted((a, b) => (a.layer ?? 0) - (b.layer ?? 0));
  return JSON.stringify(
    ordered.map(({ layer, x, y, scale, z, crop }) => ({
      layer,
      active: true,
      x: rounded(x),
      y: rounded(y),
      scale: rounded(scale),
      z,
      crop: crop.map(rounded),
    })),
  );
}

const rounded = (value: number) => Math.round(value * 1000) / 1000 || 0;
const numberOf = (text: string | undefined, fallback = 0): number => {
  const number = Number(text || Number.NaN);
  return Number.isFinite(number) ? number : fallback;
};
