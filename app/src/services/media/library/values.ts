import { asText, isNothing, numericReading, parseJson } from '../../../utils/looseValues.ts';

/** The id of a file as others wrote it; null for anything else. */
export function normalizeMediaId(value: unknown): string | null {
  const id = asText(value).trim().toLowerCase();
  return /^media_[\da-f]{24,64}$/.test(id) ? id : null;
}

/** The last part of a path, with its extension. */
export const fileNameOf = (path: string): string => path.split(/[\\/]/).findLast(Boolean) ?? path;

export const normalizeVirtualFolder = (value: unknown): string =>
  asText(value).trim().replace(/\s+/g, ' ').slice(0, 120);

const { compare } = new Intl.Collator(undefined, { sensitivity: 'base' });

export const normalizeFolderList = (names: unknown): string[] => folderList(listOf(names).map(normalizeVirtualFolder));

/** Every name once, as people sort them. */
export const folderList = (names: string[]): string[] =>
  [...new Set(names.map((name) => name.trim()).filter(Boolean))].sort(compare);

export const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);

/** A list keeps the commas in its tags; a text is split at them. */
export function normalizeTags(value: unknown): string[] {
  const given = Array.isArray(value) ? value : asText(value).split(',');
  const tags = given.map((tag) => asText(tag).trim().replace(/^#/, '').trim().slice(0, 40));
  return [...new Set(tags.filter(Boolean))];
}

/** The tags of a form, where they are always text: a JSON list or words with commas. */
export function normalizeTagsInput(value: unknown): string[] {
  const text = Array.isArray(value) ? value.map(asText).join(',') : asText(value).trim();
  const list = text.startsWith('[') ? parseJson(text, null) : null;
  return normalizeTags(Array.isArray(list) ? list.map(asText).join(',') : text);
}

export function normalizeOptionalNumber(value: unknown): number | null {
  const number = isNothing(value) || value === '' ? Number.NaN : numericReading(value);
  return Number.isFinite(number) ? number : null;
}

export const normalizeNullableString = (value: unknown): string | null => asText(value).trim() || null;
