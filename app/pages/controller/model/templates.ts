/*
 * Turns what the template list tells of a template into the fields that a form edits, and into the
 * values that a new row starts with. Names come from the template's own list, its schema adds
 * objects and hidden properties, and objects are then unfolded until each remaining part is one
 * field with a label, a kind and an initial value. Starting values and the search for missing text
 * both go through that same list, so they agree on names and on what is needed.
 */
import { keyOfField } from '../../../shared/commandData.ts';
import { memberOf, recordOf } from '../../../shared/looseValues.ts';
import { getSchemaDefaults } from '../../../shared/schemaDefaults.ts';
import type { Field, FieldSchema } from './field.ts';
import type { Row } from './rundown.ts';
import { hasRules, partsIn, textOf, valueIn } from './values.ts';

/** What the template list tells of a template, as far as the controller reads it. */
export interface Template {
  name: string;
  filename: string;
  fields: string[];
  defaultValues: Record<string, unknown>;
  defaultPlacement: string;
  defaultDuration: number;
  isUserTemplate?: boolean;
  isLivinghold?: boolean;
  bucket: { bucket_id: number; bucket_name: string; bucket_visible: boolean | number } | null;
  templateDescriptor: Descriptor | null;
}

interface Descriptor {
  format: string;
  name?: string;
  manifestUrl?: string | null;
  thumbnails?: { file?: string }[];
  schema?: FieldSchema;
  position?: { mode: string; property: string | null };
  capabilities?: { realTime: boolean; nonRealTime: boolean };
  /** Only graphics that were drawn here have them. */
  designerDurations?: object | null;
}

/** The fields of a template in its own order, each with what is needed to edit it. */
export function fieldsOf(template: Template | undefined, row?: Row): Field[] {
  // The names stored with the row count only while the template is unknown.
  const names =
    template?.fields ??
    String(row?.fields ?? '')
      .split(',')
      .filter(Boolean);
  const { schema = {}, position } = template?.templateDescriptor ?? {};
  const { properties = {} } = schema;
  // An object of this name isn't added to the fields below, even when it is hidden.
  const placement = position?.property ?? 'placement';
  const order = Object.keys(properties);
  // The template list has neither objects nor what is hidden.
  const others = order.filter((name) => (isObject(properties[name]) ? name !== placement : properties[name]?.hidden));
  const all = [...new Set([...names, ...others])];
  // A name that the schema lacks has index -1 and comes first.
  if (others.length) all.sort((one, other) => order.indexOf(one) - order.indexOf(other));
  return partsOf(schema, all, { ...recordOf(schema.default), ...template?.defaultValues });
}

/**
 * Properties without a type make an object too.
 */
const isObject = (schema?: FieldSchema) => (schema?.type ?? (schema?.properties && 'object')) === 'object';

/** The fields of an object; those of the objects in it are named after both. */
function partsOf(
  { properties = {}, required = [] }: FieldSchema,
  names: string[],
  defaults: Record<string, unknown> = {},
  around: Pick<Field, 'path' | 'label' | 'hidden'> = { path: [], label: '' },
): Field[] {
  return inOrder(names, properties).flatMap((name) => {
    const schema = properties[name] ?? {};
    const hidden = around.hidden || schema.hidden;
    const described = { ...describe(name, schema), ...(hidden && { hidden }) };
    const [path, label] = [[...around.path, name], around.label + described.label];
    // What the surrounding object gives wins over the property's own default.
    const given = memberOf(defaults, name) ?? schema.default;
    if (isObject(schema)) {
      const inside = recordOf(getSchemaDefaults({ properties: schema.properties }));
      // A partial default replaces only the parts it names: { x: 1 } over { x: 0, y: 5 } gives {
      // x: 1, y: 5 }.
      const all = { ...inside, ...recordOf(given) };
      return partsOf(schema, Object.keys(schema.properties ?? {}), all, { path, label: `${label}: `, hidden });
    }
    const initial = given ?? '';
    const field: Field = { ...described, label, path, name: keyOfField(path.join('/')), initial };
    // Graphics of others write a default that only asks to be replaced.
    if (typeof initial === 'string' && / here$/i.test(initial))
      return { ...field, prompt: initial, initial: '', needed: true };
    // A default that equals the prompt is no real value. The field is changed in place, so both
    // returns below carry the empty one.
    if (initial === field.prompt) field.initial = '';
    // Wrapped and flattened, a bare true becomes a list that matches no name, where calling
    // includes on it would throw.
    if ([required].flat().includes(name)) return { ...field, needed: true }; // old schemas have "true" in parts
    // An optional text left empty is sent as undefined by valueFor, since an empty string would
    // break its pattern, length or format.
    return given === undefined && hasRules(schema) ? { ...field, optional: true } : field;
  });
}

function inOrder(names: string[], properties: Record<string, FieldSchema>): string[] {
  // Properties without an order go last and keep their sequence. Infinity wouldn't do here:
  // subtracted from itself it gives NaN.
  const orderOf = (name: string) => properties[name]?.order ?? Number.MAX_VALUE;
  return [...names].sort((one, other) => orderOf(one) - orderOf(other));
}

/** What a new row of the template starts with. */
export const initialValues = (template: Template): Record<string, unknown> =>
  Object.fromEntries(fieldsOf(template).map(({ name, initial }) => [name, initial]));

/** The field that has to be filled before the graphic shows anything. */
export function missingIn(row: Row, template: Template | undefined): Field | null {
  const needed = fieldsOf(template, row).filter((field) => field.needed && !field.hidden);
  // One filled field is enough: with two needed and only the second typed, this is null. A 0 or
  // false counts as filled.
  return needed.length && needed.every((field) => !String(valueIn(row, field) ?? '').trim()) ? needed[0]! : null;
}

const PLAIN_LABELS = new Map([
  ['f0', 'Text'],
  ['f1', 'Second line'],
  ['f2', 'Third line'],
]);

const ON_OFF = [
  { value: true, label: 'On' },
  { value: false, label: 'Off' },
];

function describe(name: string, schema: FieldSchema): Omit<Field, 'name' | 'path' | 'initial'> {
  const label = schema.title ?? schema.label ?? PLAIN_LABELS.get(name) ?? name;
  const prompt = schema.examples?.[0];
  const field = {
    label,
    ...(schema.description ? { hint: schema.description } : {}),
    ...(prompt === undefined ? {} : { prompt: textOf(schema, prompt) }),
  };
  // Choices come before the types, so an enum of numbers is picked from and not typed.
  if (schema.enum) {
    const labelOf = (value: unknown) => String(memberOf(schema.gddOptions?.labels, String(value)) ?? value);
    const choices = schema.enum.map((value) => ({ value, label: labelOf(value) }));
    return { ...field, kind: 'choice', choices };
  }
  if (schema.type === 'array') {
    const parts = partsIn(schema.items).map(({ path, schema: { title } }) => title ?? path.at(-1));
    // The prompt stands before the spread, so an example from the schema replaces the one built
    // from the part names, such as "number | Name".
    return { prompt: parts.join(' | '), ...field, kind: 'list', ...(schema.items && { items: schema.items }) };
  }
  if (schema.type === 'boolean') return { ...field, kind: 'switch', choices: ON_OFF };
  if (schema.type === 'number' || schema.type === 'integer') return { ...field, kind: 'number' };
  // Only the format with two more digits keeps its opacity; colourFrom drops it for the others.
  if (schema.gddType?.startsWith('color'))
    return { ...field, kind: 'colour', sheer: schema.gddType === 'color-rrggbbaa' };
  return { ...field, kind: schema.gddType === 'multi-line' ? 'lines' : 'text' };
}
