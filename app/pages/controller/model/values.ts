import { keyOfField } from '../../../shared/commandData.ts';
import { recordOf } from '../../../shared/looseValues.ts';
import type { Field, FieldSchema } from './templates.ts';

/** The value of a field in a row, or in a command, where objects are whole. */
export function valueIn(values: Record<string, unknown>, { name, path: [object, ...parts] }: Field): unknown {
  if (!parts.length || name in values) return values[name];
  return parts.reduce((value, part) => recordOf(value)[part], values[keyOfField(object!)]);
}

/** Parts of an object make one again, beside what no form shows of it. */
export function joined(parts: [path: string[], value: unknown][], defaults: Record<string, unknown>) {
  const names = [...new Set(parts.map(([[name]]) => name!))];
  return names.map((name): [string, unknown] => {
    const own = parts.filter(([path]) => path[0] === name);
    if (own[0]![0].length === 1) return [name, own[0]![1]];
    const inner = own.map(([path, value]): [string[], unknown] => [path.slice(1), value]);
    const hidden = recordOf(defaults[name]);
    return [name, { ...hidden, ...Object.fromEntries(joined(inner, hidden)) }];
  });
}

/** What the graphic gets: the kind of value that its manifest asks for, however it was typed or filled in. */
export function valueFor({ kind, items, choices }: Field, value: unknown): unknown {
  if (kind === 'choice') return choiceFrom(choices, value);
  if (kind === 'switch') return value === true || value === 'true';
  if (kind === 'number') return numberFrom(value);
  if (kind === 'list') return Array.isArray(value) ? value : itemsFrom(String(value ?? ''), items);
  return value ?? '';
}

/** What was stored before the choices changed still counts. */
function choiceFrom(choices: Field['choices'] = [], chosen: unknown): unknown {
  const known = choices.find(({ value }) => String(value) === String(chosen ?? ''));
  return known ? known.value : chosen || undefined;
}

/** A value as it is typed. Lists have one item a line, and bars between the parts of an item: "7 | Ada Example". */
export function textOf({ items }: Pick<Field, 'items'>, value: unknown): string {
  if (!Array.isArray(value)) return String(value ?? '');
  const names = Object.keys(items?.properties ?? {});
  return value.map((item) => (names.length ? names.map((name) => item?.[name] ?? '').join(' | ') : item)).join('\n');
}

function itemsFrom(text: string, items: FieldSchema = {}): unknown[] {
  const lines = text.split('\n').filter((line) => line.trim());
  const parts = Object.entries(items.properties ?? {});
  if (!parts.length) return lines.map((line) => partFrom(line, items));
  return lines.map((line) => {
    const typed = line.split('|');
    return Object.fromEntries(parts.map(([name, part], at) => [name, partFrom(typed[at] ?? '', part)]));
  });
}

function partFrom(text: string, { type }: FieldSchema): unknown {
  if (type === 'boolean') return text.trim() === 'true';
  return type === 'number' || type === 'integer' ? numberFrom(text) : text.trim();
}

/** No number is better than a wrong one. */
function numberFrom(value: unknown): number | undefined {
  const number = typeof value === 'string' && !value.trim() ? Number.NaN : Number(value ?? Number.NaN);
  return Number.isFinite(number) ? number : undefined;
}
