/*
 * Joins all documents into one text, splits it into tags and lets each reader pick its part from
 * them. Outputs are found before layout sources and saved compositions, since both need them.
 * `discovered` says whether any input was really read: if not, `inputs` holds a guess, while
 * `layoutSources` gets nothing from it. Later mentions may relabel a source but don't move it.
 */
import type {
  LayoutOutput,
  SwitcherInput,
  TricasterCapabilities,
  TricasterLayoutSource,
} from '../../../../shared/switchers.ts';
import { guessedInputs, inputsIn, normalizeTricasterInputId, stateName, statesIn } from './inputs.ts';
import { discoverTricasterPipStates } from './pipStates.ts';
import { decodeXml, firstOf, type Tag, tagsIn } from './tags.ts';

/**
 * Outputs are offered in this order, whatever the order in the documents.
 */
export const OUTPUTS = ['v1', 'v2', 'v3', 'v4', 'v5', 'v6', 'v7', 'v8'];
/**
 * Each of these must be reported for rows `a` and `b`, as in `v6_a_position_x`; a single missing
 * one means that layers can't be placed natively.
 */
const GEOMETRY = [
  'row_named_input',
  'position_x',
  'position_y',
  'scale_x',
  'scale_y',
  'crop_enable',
  'crop_left_value',
  'crop_right_value',
  'crop_up_value',
  'crop_down_value',
];
/**
 * The first attribute with a usable id counts: `id="x" source="ddr1"` yields `ddr1`.
 */
const SOURCE_ATTRIBUTES = ['id', 'source', 'input', 'input_id', 'name'];
const NAME_OF_SOURCE = /^([a-z]+\d{0,2})_(?:long_name|short_name|name)$/i;
/** Sources beside the inputs. */
const OTHER_SOURCE = /^(?:ddr[1-4]|me[1-8]|(?:bfr|buffer)\d{1,2}|gfx[1-4]|black)$/;

/** What a TriCaster offers, and the session that is open on it. */
export type Discovery = Omit<TricasterCapabilities, 'isWaitedFor'> & { session: string };

/** Reads whatever documents there are; from none it is a guess. */
export function parseTricasterSwitcherCapabilities(
  documents: string[],
  { id, name }: { id: number; name: string },
): Discovery {
  const text = documents.join('\n');
  const tags = tagsIn(text);
  const inputs = inputsIn(tags, text);
  const layoutOutputs = discoverTricasterLayoutOutputs(tags);
  // Empty when no document tells it. `modelDiscovered` has to see that, so the connection's name
  // is put in only afterwards.
  const model = modelIn(tags, text);
  return {
    type: 'tricaster',
    connectionId: id,
    model: model || name || 'TriCaster',
    inputs: (inputs.length > 0 ? inputs : guessedInputs()).toSorted((a, b) => a.numericId - b.numericId),
    layoutSources: parseTricasterLayoutSources(tags, inputs, layoutOutputs),
    layoutOutputs,
    pipStates: discoverTricasterPipStates(tags, id, layoutOutputs),
    destinations: ['program', 'preview'],
    discovered: inputs.length > 0,
    modelDiscovered: model !== '',
    session: decodeXml(textIn(tags, 'session_name')).trim(),
  };
}

/** The text of an element tells it best, an attribute next; the product's name before its model. */
function modelIn(tags: Tag[], text: string): string {
  // Searches the whole text, so of several names the one that comes first there wins, not the
  // first in the list. The space required before it keeps `model` from matching the end of
  // `product_model`.
  const attribute = (names: string) => {
    const [, double, single] =
      new RegExp(`(?<=\\s)(?:${names})\\s*=\\s*(?:"([^"<]+)"|'([^'<]+)')`, 'i').exec(text) ?? [];
    return (double ?? single)?.trim();
  };
  const found =
    textIn(tags, 'product_name') ||
    attribute('product_name') ||
    textIn(tags, 'product_model', 'model', 'version_name') ||
    attribute('product|product_model|model|version_name');
  return decodeXml(found || '').trim();
}

/** The text of the first such element that has one. */
function textIn(tags: Tag[], ...names: string[]): string {
  // Trimming makes a blank element count as empty, so that it can't hide a later one with text.
  // The order is that of the documents, not of `names`.
  const texts = tags.filter(({ name, isEnd }) => !isEnd && names.includes(name)).map(({ text }) => text.trim());
  return texts.find(Boolean) ?? '';
}

/** Outputs that have a name or whose layers can be placed. Names are known of the first four only. */
function discoverTricasterLayoutOutputs(tags: Tag[]): LayoutOutput[] {
  const states = new Map<string, string>();
  const labels = new Map<string, string>();
  for (const tag of statesIn(tags)) {
    const name = stateName(tag).toLowerCase();
    const value = tag.attributes.value ?? '';
    states.set(name, value);
    const [, named] = /^(v[1-4])_(?:long|short)_name$/.exec(name) ?? [];
    // The last name with a value wins, long or short; an empty one doesn't erase it.
    if (named && value) labels.set(named, value);
  }
  return OUTPUTS.flatMap((id) => {
    const nativeGeometry = ['a', 'b'].every((row) =>
      GEOMETRY.every((control) => states.has(`${id}_${row}_${control}`)),
    );
    // A name alone is enough to be listed, but then `nativeGeometry` is false.
    if (!labels.has(id) && !nativeGeometry) return [];
    // `undefined` means that the switcher didn't report the control, which `effectModeControl`
    // keeps apart from a mode that is off.
    const effectMode = states.get(`${id}_toggle_mix_effect_mode`);
    return {
      id,
      label: labels.get(id) ?? id.toUpperCase(),
      nativeGeometry,
      effectMode: effectMode?.toLowerCase() === 'true',
      effectModeControl: effectMode !== undefined,
    };
  });
}

/** Everything that can stand in a layout: inputs first, then what else the documents name, the outputs last. */
function parseTricasterLayoutSources(
  tags: Tag[],
  inputs: SwitcherInput[],
  outputs: LayoutOutput[],
): TricasterLayoutSource[] {
  const sources = new Map<string, TricasterLayoutSource>(
    inputs.map((input) => [input.id, { ...input, discovered: true }]),
  );
  // A mention without a label keeps the label known so far, and falls back on the id. Setting a
  // known key again leaves it at its place in the map.
  const add = (id: string, label: string) =>
    sources.set(id, { id, label: label || sources.get(id)?.label || id, discovered: true });
  const isState = new Set(statesIn(tags));
  for (const tag of tags) {
    const id = SOURCE_ATTRIBUTES.map((name) => sourceId(tag.attributes[name] ?? '')).find(Boolean);
    if (id) add(id, firstOf(tag, 'long_name', 'friendly_name', 'label', 'short_name'));
    // `ddr1_long_name` names `ddr1` and its value is the label. Other tags leave `named` empty,
    // which `OTHER_SOURCE` refuses.
    const [, named = ''] = (isState.has(tag) && NAME_OF_SOURCE.exec(stateName(tag))) || [];
    if (OTHER_SOURCE.test(named.toLowerCase())) add(named.toLowerCase(), tag.attributes.value ?? '');
  }
  // `OTHER_SOURCE` doesn't match `v1` to `v8`, so the outputs are new to the map here and come
  // last.
  for (const output of outputs) sources.set(output.id, { ...output, discovered: true });
  return [...sources.values()];
}

/**
 * An input has to match as a whole first, because `normalizeTricasterInputId` would also accept
 * `my input3`. Anything unusable gives an empty string, which the caller skips.
 */
function sourceId(value: string): string {
  const id = value.toLowerCase();
  return OTHER_SOURCE.test(id) ? id : /^input\d{1,3}$/.test(id) ? normalizeTricasterInputId(id) : '';
}
