import type { SwitcherInput } from '../../../../shared/switchers.ts';
import { firstOf, type Tag } from './tags.ts';

const MOST_INPUTS = 100;
const GUESSED_INPUTS = 4;
const ELEMENTS = ['input', 'source', 'video_input', 'entry', 'item', 'column'];
const ID_ATTRIBUTES = ['id', 'key', 'source', 'name', 'short_name', 'shortname'];
const LABEL_ATTRIBUTES = ['long_name', 'longname', 'friendly_name', 'label', 'short_name', 'name'];
const NAME_OF_INPUT = /^input[_\- ]?(\d{1,3})_(?:long_name|short_name|name)$/i;
const REPORTED_COUNT = /(?<=\s)(?:input_count|num_inputs|inputs)\s*=\s*["']?(\d{1,3})(?!\d)/i;

/** The id of the input that a text names, such as "Input 3"; empty when it names none. */
export function normalizeTricasterInputId(text: string): string {
  return inputId(/\binput[_\- ]?(\d{1,3})\b/i.exec(text)?.[1]);
}

function inputId(digits: string | undefined): string {
  const number = Number(digits);
  return number >= 1 && number <= MOST_INPUTS ? `input${number}` : '';
}

/** The inputs that documents name, in the order of their first mention; none when they name none. */
export function inputsIn(tags: Tag[], text: string): SwitcherInput[] {
  const labels = new Map<string, string>();
  const add = (id: string, label: string) => {
    if (id && !labels.get(id)) labels.set(id, isGeneric(label, id) ? '' : label);
  };
  for (const tag of tags) {
    if (!ELEMENTS.includes(tag.name)) continue;
    const ids = ID_ATTRIBUTES.map((name) => normalizeTricasterInputId(tag.attributes[name] ?? ''));
    add(ids.find(Boolean) ?? '', firstOf(tag, ...LABEL_ATTRIBUTES));
  }
  for (const tag of statesIn(tags)) {
    const [, digits] = NAME_OF_INPUT.exec(stateName(tag)) ?? [];
    if (digits) add(inputId(digits), firstOf(tag, 'value', 'label', 'friendly_name'));
  }
  const count = Math.min(MOST_INPUTS, Number(REPORTED_COUNT.exec(text)?.[1] ?? 0));
  for (let number = 1; number <= count; number += 1) add(`input${number}`, '');
  return [...labels].map(([id, label]) => inputOf(id, label));
}

/** What a switcher has that tells nothing. */
export const guessedInputs = (): SwitcherInput[] =>
  Array.from({ length: GUESSED_INPUTS }, (_, index) => inputOf(`input${index + 1}`, ''));

function inputOf(id: string, name: string): SwitcherInput {
  const numericId = Number(id.slice('input'.length));
  const label = name || `Input ${numericId}`;
  return { id, numericId, label, shortLabel: label };
}

/** A name that nobody gave: it says no more than the number does. */
const isGeneric = (label: string, id: string) => ['', id].includes(label.replace(/\s/g, '').toLowerCase());

/** The elements that tell the value of a named control. */
export const statesIn = (tags: Tag[]): Tag[] =>
  tags.filter(({ name }) => name === 'shortcut_state' || name === 'entry');
export const stateName = (tag: Tag): string => firstOf(tag, 'name', 'key');
