import { stateName, statesIn } from './inputs.ts';
import { type Tag, tagsIn } from './tags.ts';

/** What a TriCaster has on Program and Preview. */
export interface SwitcherState {
  mainSource: string;
  previewSource: string;
  overlays: { index: number; source: string; position: number }[];
  /** What stands in the rows and keys of each M/E; missing while nobody has asked for it. */
  mixEffects?: MixEffects;
}

export type MixEffects = Partial<Record<string, string[]>>;

/** The name of a source as it can be compared: models write it in several ways. */
export const normalizeSwitcherSource = (name = ''): string => name.replace(/[^a-z0-9]/gi, '').toUpperCase();

export function parseSwitcherState(xml: string): SwitcherState {
  const tags = tagsIn(xml);
  const root = tags.find(({ name, isEnd }) => name === 'switcher_update' && !isEnd)?.attributes;
  const overlays = tags.findIndex(({ name, isEnd }) => name === 'switcher_overlays' && !isEnd);
  return {
    mainSource: normalizeSwitcherSource(root?.main_source),
    previewSource: normalizeSwitcherSource(root?.preview_source),
    overlays: overlays < 0 ? [] : overlaysIn(tags.slice(overlays, tags[overlays]!.endsAt)),
  };
}

/** Each overlay has its fader right behind it. */
function overlaysIn(tags: Tag[]): SwitcherState['overlays'] {
  const starts = tags.filter(({ isEnd }) => !isEnd);
  const pairs = starts.flatMap((overlay, at) => {
    const fader = starts[at + 1];
    return overlay.name === 'overlay' && fader?.name === 'tbar' ? [{ overlay, fader }] : [];
  });
  return pairs.map(({ overlay, fader }, place) => {
    const order = Number.parseInt(overlay.attributes.z_order_position ?? '', 10);
    return {
      index: Number.isNaN(order) ? place : order,
      source: normalizeSwitcherSource(overlay.attributes.source),
      position: Number(fader.attributes.position) || 0,
    };
  });
}

/** The values of named controls; what the switcher doesn't tell is missing. */
export type ShortcutValues = Partial<Record<string, string>>;

const valuesIn = (xml: string): Map<string, string> =>
  new Map(statesIn(tagsIn(xml)).map((tag) => [stateName(tag).toLowerCase(), tag.attributes.value ?? '']));

/** The current values of these controls, of the thousands that there are; null when there are none at all. */
export function parseShortcutStateValues(xml: string, names: string[]): ShortcutValues | null {
  const values = valuesIn(xml);
  if (values.size === 0) return null;
  return Object.fromEntries(names.filter((name) => values.has(name)).map((name) => [name, values.get(name)]));
}

/** The sources in each M/E, whether they are up or not; null when there are no controls at all. */
export function parseMixEffects(xml: string): MixEffects | null {
  const values = valuesIn(xml);
  if (values.size === 0) return null;
  const mixEffects: MixEffects = {};
  for (const [name, value] of values) {
    const [, named] = /^((?:v|me)[1-8])_\w+_named_input$/.exec(name) ?? [];
    const mixEffect = normalizeSwitcherSource(named);
    if (named) mixEffects[mixEffect] = [...(mixEffects[mixEffect] ?? []), normalizeSwitcherSource(value)];
  }
  return mixEffects;
}
