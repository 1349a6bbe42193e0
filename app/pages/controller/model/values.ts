import { keyOfField } from '../../../shared/commandData.ts';
import { memberOf, recordOf } from '../../../shared/looseValues.ts';
import { numberIn } from '../../../shared/plainDigits.ts';
import type { Field, FieldSchema } from './field.ts';

/** The value of a field in a row, or in a command, where objects are whole. */
export function valueIn(values: Record<string, unknown>, { name, path: [object, ...parts] }: Field): unknown {
  const own = values[name];
  return parts.length ? (own ?? within(values[keyOfField(object!)], parts)) : own;
}

const within = (value: unknown, path: string[]) => path.reduce(memberOf, value);

/** Parts of an object make one again, beside what no form shows of it. */
export function joined(parts: [path: string[], value: unknown][], defaults: Record<string, unknown>) {
  const names = [...new Set(parts.map(([[name]]) => name!))];
  return names.map((name): [string, unknown] => {
    const own = parts.filter(([path]) => path[0] === name);
    if (own[0]![0].length === 1) return [name, own[0]![1]];
    const inner = own.map(([path, value]): [string[], unknown] => [path.slice(1), value]);
    const hidden = recordOf(memberOf(defaults, name));
    return [name, { ...hidden, ...Object.fromEntries(joined(inner, hidden)) }];
  });
}

/** What the graphic gets: the kind of value that its manifest asks for, however it was typed or filled in. */
export function valueFor({ kind, items, choices, sheer, optional }: Field, value: unknown): unknown {
  if (kind === 'choice') return choiceFrom(choices, value);
  if (kind === 'switch') return value === true || value === 'true';
  if (kind === 'number') return numberFrom(value);
  if (kind === 'list') return Array.isArray(value) ? value : itemsFrom(String(value ?? ''), items);
  if (optional && !value) return undefined;
  return kind === 'colour' ? colourFrom(String(value ?? ''), sheer) : (value ?? '');
}

/** Texts that have to look in some way, which no empty one does. */
export const hasRules = ({ pattern, minLength, format }: FieldSchema) => Boolean(pattern || minLength || format);

/** Pickers and data sources write a colour with or without its opacity, and in capitals too. */
function colourFrom(text: string, sheer = false): string {
  const [, solid, opacity = 'ff'] = /^#([0-9a-f]{6})([0-9a-f]{2})?$/.exec(text.trim().toLowerCase()) ?? [];
  return solid ? `#${solid}${sheer ? opacity : ''}` : text;
}

/** What was stored before the choices changed still counts. */
function choiceFrom(choices: Field['choices'] = [], chosen: unknown): unknown {
  const known = choices.find(({ value }) => String(value) === String(chosen ?? ''));
  return known ? known.value : chosen || undefined;
}

/** What a line of a list has between its bars: the parts of an item, and of the objects in it. */
export function partsIn(schema?: FieldSchema, path: string[] = []): { path: string[]; schema: FieldSchema }[] {
  const parts = Object.entries(schema?.properties ?? {});
  if (!parts.length) return [{ path, schema: schema ?? {} }];
  return parts.flatMap(([name, part]) => partsIn(part, [...path, name]));
}

/** A value as it is typed. Lists have one item a line, and bars between the parts of an item: "7 | Ada Example". */
export function textOf({ items }: Pick<Field, 'items'>, value: unknown, isWanted = (_part: FieldSchema) => true) {
  if (!Array.isArray(value)) return String(value ?? '');
  const parts = partsIn(items).filter(({ schema }) => isWanted(schema));
  return value.map((item) => parts.map(({ path }) => partAsText(within(item, path))).join(' | ')).join('\n');
}

const partAsText = (value: unknown) => (typeof value === 'object' ? JSON.stringify(value ?? undefined) : value);

function itemsFrom(text: string, items: FieldSchema = {}): unknown[] {
  const lines = text.split('\n').filter((line) => line.trim());
  const parts = partsIn(items);
  if (!parts[0]!.path.length) return lines.map((line) => partFrom(line, items));
  return lines.map((line) => {
    const typed = line.split('|');
    const values = parts.map(({ path, schema }, at): [string[], unknown] => [path, partFrom(typed[at] ?? '', schema)]);
    return Object.fromEntries(joined(values, {}));
  });
}

function partFrom(text: string, schema: FieldSchema): unknown {
  const { type } = schema;
  if (type === 'boolean') return text.trim() === 'true';
  if (type === 'array' || type === 'object') return structureFrom(text);
  if (type === 'number' || type === 'integer') return numberFrom(text);
  return text.trim() || (hasRules(schema) ? undefined : '');
}

/** Lists inside lists are rare, and typed as they are written in JSON. */
function structureFrom(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

/** No number is better than a wrong one. */
function numberFrom(value: unknown): number | undefined {
  const number = typeof value === 'string' ? numberIn(value) : Number(value ?? Number.NaN);
  return Number.isFinite(number) ? number : undefined;
}
