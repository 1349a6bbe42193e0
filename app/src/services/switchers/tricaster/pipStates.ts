/*
 * Gathers the layout compositions that parsed tags describe and turns them into one sorted list of
 * complete states. Five readers go over the same tags in turn, each looking for a different
 * notation, and ask a shared `stateOf` for the state to write to. States live in one map keyed by
 * id, so findings about the same output and number meet in one object that the readers change in
 * place. The order of the readers therefore decides whose label and picture win. Gaps that remain
 * are closed with defaults at the end.
 */
import type { LayoutOutput, PipState } from '../../../../shared/switchers.ts';
import { stateName, statesIn } from './inputs.ts';
import { elementsIn, firstOf, type Tag } from './tags.ts';

const HIGHEST_NUMBER = 100;
const FIELD = '(?:name|alias|comment|thumbnail|thumbnail_path|image|image_path)';
/**
 * The number may stand before or after the field: `v1_emem3_alias` fits the first form,
 * `v1_emem_alias_3` the second. Both use the same group names, so the reader needn't know which
 * one matched.
 */
const FLAT_NAMES = [
  new RegExp(`^(?<output>v[1-8])_(?<kind>mem|emem|preset|comp|compbin)[_-]?(?<number>\\d+)_(?<field>${FIELD})$`, 'i'),
  new RegExp(`^(?<output>v[1-8])_(?<kind>mem|emem|preset|comp|compbin)_(?<field>${FIELD})[_-]?(?<number>\\d+)$`, 'i'),
];

/**
 * What is surely known of a state while the readers are at work; `complete` supplies the rest.
 */
type Found = Pick<PipState, 'id' | 'output' | 'index'> &
  Partial<Pick<PipState, 'recallShortcut' | 'label' | 'thumbnailPath'>>;
/** The state of an output and number, found before or new; nothing when there can be none. */
type StateOf = (output: string, number: string, memory?: string) => Found | undefined;

/** The compositions that the documents of a TriCaster tell of. Each generation tells it in its own way. */
export function discoverTricasterPipStates(
  tags: Tag[],
  connectionId: number,
  outputs: Pick<LayoutOutput, 'id' | 'label'>[],
): PipState[] {
  const states = new Map<string, Found>();
  // `memory` becomes part of the id, so `v1:emem:2` and `v1:2` stay two states although output and
  // number are equal.
  const stateOf: StateOf = (outputName, number, memory = '') => {
    const output = outputName.toLowerCase();
    // Readers may pass in whatever they find, even an empty text: this check turns away unknown
    // outputs and numbers above the limit, and they skip the undefined.
    if (!isPipState(output, number)) return undefined;
    // `Number` drops leading zeros, so "02" and "2" lead to the same state.
    const id = `${output}:${memory}${Number(number)}`;
    const state = states.get(id) ?? { id, output, index: Number(number) };
    states.set(id, state);
    return state;
  };
  // The order matters. The first and third reader overwrite label and picture, while the last two
  // only fill gaps, so they have to come later.
  for (const read of [readCompBins, readCurrentMemory, readFlatNames, readGroups, readRecords]) read(tags, stateOf);
  return [...states.values()].map((state) => complete(state, connectionId, outputs)).sort(byPlace);
}

/** Whether there can be a state of that number on such an output. */
export const isPipState = (output: string, number: string): boolean =>
  /^v[1-8]$/.test(output) && /^\d{1,9}$/.test(number) && Number(number) <= HIGHEST_NUMBER;

/** The slots of an M/E in their order; an empty one counts too, since the switcher recalls them by position. */
function readCompBins(tags: Tag[], stateOf: StateOf): void {
  for (const { tag, content } of elementsIn(tags, 'switcher')) {
    const [bins] = elementsIn(content, 'comp_bins');
    // End tags are dropped first, or each of them would count as a slot and shift the numbers
    // after it.
    const slots = bins?.content.filter(({ name, isEnd }) => name === 'compbin' && !isEnd) ?? [];
    for (const [slot, { attributes }] of slots.entries()) {
      const { name, thumbnail, action } = attributes;
      // Skipped slots still use up their position: with the second slot empty, the third keeps
      // number 3.
      if (name === undefined && thumbnail === undefined && action === undefined) continue;
      const state = stateOf(tag.attributes.name ?? '', String(slot + 1));
      if (state) Object.assign(state, { recallShortcut: 'load_compbin', label: name, thumbnailPath: thumbnail });
    }
  }
}

/** What was loaded last, such as "20:15|Preset2". */
function readCurrentMemory(tags: Tag[], stateOf: StateOf): void {
  for (const tag of statesIn(tags)) {
    // This lets `v9` through as well; `stateOf` refuses it.
    const [, output] = /^(v\d)_load_from_emem$/i.exec(stateName(tag)) ?? [];
    if (!output) continue;
    const preset = (tag.attributes.value ?? '').split('|').at(-1)!.trim();
    // Takes the number at the very end: "20:15|Preset2" on `v1` gives the id `v1:emem:2`. A value
    // without such a number yields an empty text and so no state.
    const state = stateOf(output, /(?<!\d)\d+$/.exec(preset)?.[0] ?? '', 'emem:');
    if (!state) continue;
    state.recallShortcut ??= 'load_from_emem';
    state.label ??= preset;
  }
}

function readFlatNames(tags: Tag[], stateOf: StateOf): void {
  for (const tag of statesIn(tags)) {
    const named = FLAT_NAMES.map((form) => form.exec(stateName(tag))?.groups).find(Boolean);
    const state = named && stateOf(named.output!, named.number!);
    if (!state) continue;
    // Set before the value is looked at, so a slot whose fields are all empty is still listed and
    // can be recalled.
    state.recallShortcut = /^comp/i.test(named.kind!) ? 'load_compbin' : 'load_from_emem';
    const { value } = tag.attributes;
    // Without this a comment would fall into the second branch below and be taken for a picture
    // path.
    if (!value || /^comment$/i.test(named.field!)) continue;
    // Later tags overwrite earlier ones here, so with both a name and an alias the last in the
    // document is the label.
    state[/^(name|alias)$/i.test(named.field!) ? 'label' : 'thumbnailPath'] = value;
  }
}

function readGroups(tags: Tag[], stateOf: StateOf): void {
  for (const { tag, content } of elementsIn(tags, 'compbin', 'comp_preset', 'comp_presets', 'emem')) {
    const output = firstOf(tag, 'output', 'source', 'target', 'prefix', 'me');
    // A single mention of "comp" in the group's tag or in anything within it decides for all its
    // slots.
    const recallsBin = [tag, ...content].some(({ raw }) => /comp/i.test(raw));
    // Everything inside the group is tried; tags without a usable number fall out in `stateOf`.
    for (const slot of content) fill(stateOf(output, firstOf(slot, 'preset', 'index', 'slot', 'id')), slot, recallsBin);
  }
}

function readRecords(tags: Tag[], stateOf: StateOf): void {
  // Looks at every tag whatever its name: an output and a number among its attributes are enough.
  for (const tag of tags) {
    const output = firstOf(tag, 'output', 'target', 'prefix', 'me');
    if (!output) continue;
    const recallsBin = /comp/i.test(firstOf(tag, 'type', 'kind'));
    fill(stateOf(output, firstOf(tag, 'preset', 'index', 'slot', 'emem')), tag, recallsBin);
  }
}

/** Adds what isn't known yet. */
function fill(state: Found | undefined, tag: Tag, recallsBin: boolean): void {
  if (!state) return;
  state.recallShortcut ??= recallsBin ? 'load_compbin' : 'load_from_emem';
  // `||=` rather than `??=`, so that an empty text from an earlier reader counts as unknown too.
  state.label ||= firstOf(tag, 'alias', 'label', 'long_name', 'name');
  state.thumbnailPath ||= firstOf(tag, 'thumbnail', 'thumbnail_path', 'image', 'image_path');
}

function complete(state: Found, connectionId: number, outputs: Pick<LayoutOutput, 'id' | 'label'>[]): PipState {
  const { id, output, index, recallShortcut = 'load_from_emem', label, thumbnailPath } = state;
  // An output that isn't among the given ones is shown by its id in capitals, such as "V1".
  const outputLabel = outputs.find((known) => known.id === output)?.label ?? output.toUpperCase();
  return {
    id,
    output,
    index,
    outputLabel,
    recallShortcut,
    label: label || `${outputLabel} · State ${index}`,
    ...(thumbnailPath && { thumbnailPath }),
    thumbnailUrl: thumbnailUrlOf(connectionId, output, index, thumbnailPath),
  };
}

/** One address for a picture that every generation of the switcher gives in another way. */
export function thumbnailUrlOf(connectionId: number, output: string, index: number, path = ''): string {
  const picture = `/api/tricaster-connections/${connectionId}/pip-state-thumbnail?output=${output}&preset=${index}`;
  // The path may hold backslashes, blanks or `&`, which would break the query if they weren't
  // encoded.
  return path ? `${picture}&path=${encodeURIComponent(path)}` : picture;
}

/**
 * Numbers are compared as numbers, so 10 comes after 2.
 */
const byPlace = (a: PipState, b: PipState) => a.output.localeCompare(b.output) || a.index - b.index;
