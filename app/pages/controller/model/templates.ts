import { keyOfField } from '../../../shared/commandData.ts';
import type { Placement } from '../../../shared/graphicPage.ts';
import { memberOf, recordOf } from '../../../shared/looseValues.ts';
import { getSchemaDefaults } from '../../../shared/schemaDefaults.ts';
import { plainName } from '../../../shared/templateNames.ts';
import { clipIn, clipKind } from './clip.ts';
import { type Cut, cutIn, sourcesIn } from './cut.ts';
import type { Field, FieldSchema } from './field.ts';
import { layerOf, shortAddress } from './page.ts';
import { type Row, typeOf } from './rundown.ts';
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
  /** Only graphics that were drawn here have them. */
  designerDurations?: object | null;
}

/** The fields of a template in its own order, each with what is needed to edit it. */
export function fieldsOf(template: Template | undefined, row?: Row): Field[] {
  const names = template?.fields ?? (row?.fields ?? '').split(',').filter(Boolean);
  const { schema = {}, position } = template?.templateDescriptor ?? {};
  const { properties = {} } = schema;
  const placement = position?.property ?? 'placement';
  const order = Object.keys(properties);
  // The template list has neither objects nor what is hidden.
  const others = order.filter((name) => (isObject(properties[name]) ? name !== placement : properties[name]?.hidden));
  const all = [...new Set([...names, ...others])];
  if (others.length) all.sort((one, other) => order.indexOf(one) - order.indexOf(other));
  return partsOf(schema, all, { ...recordOf(schema.default), ...template?.defaultValues });
}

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
    const given = memberOf(defaults, name) ?? schema.default;
    if (isObject(schema)) {
      const inside = recordOf(getSchemaDefaults({ properties: schema.properties }));
      const all = { ...inside, ...recordOf(given) };
      return partsOf(schema, Object.keys(schema.properties ?? {}), all, { path, label: `${label}: `, hidden });
    }
    const initial = given ?? '';
    const field: Field = { ...described, label, path, name: keyOfField(path.join('/')), initial };
    // Graphics of others write a default that only asks to be replaced.
    if (typeof initial === 'string' && / here$/i.test(initial))
      return { ...field, prompt: initial, initial: '', needed: true };
    if (initial === field.prompt) field.initial = '';
    if ([required].flat().includes(name)) return { ...field, needed: true }; // old schemas have "true" in parts
    return given === undefined && hasRules(schema) ? { ...field, optional: true } : field;
  });
}

function inOrder(names: string[], properties: Record<string, FieldSchema>): string[] {
  const orderOf = (name: string) => properties[name]?.order ?? Number.MAX_VALUE;
  return [...names].sort((one, other) => orderOf(one) - orderOf(other));
}

/** What a new row of the template starts with. */
export const initialValues = (template: Template): Record<string, unknown> =>
  Object.fromEntries(fieldsOf(template).map(({ name, initial }) => [name, initial]));

/** The field that has to be filled before the graphic shows anything. */
export function missingIn(row: Row, template: Template | undefined): Field | null {
  const needed = fieldsOf(template, row).filter((field) => field.needed && !field.hidden);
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
  if (schema.enum) {
    const labelOf = (value: unknown) => String(memberOf(schema.gddOptions?.labels, String(value)) ?? value);
    const choices = schema.enum.map((value) => ({ value, label: labelOf(value) }));
    return { ...field, kind: 'choice', choices };
  }
  if (schema.type === 'array') {
    const parts = partsIn(schema.items).map(({ path, schema: { title } }) => title ?? path.at(-1));
    return { prompt: parts.join(' | '), ...field, kind: 'list', ...(schema.items && { items: schema.items }) };
  }
  if (schema.type === 'boolean') return { ...field, kind: 'switch', choices: ON_OFF };
  if (schema.type === 'number' || schema.type === 'integer') return { ...field, kind: 'number' };
  if (schema.gddType?.startsWith('color'))
    return { ...field, kind: 'colour', sheer: schema.gddType === 'color-rrggbbaa' };
  return { ...field, kind: schema.gddType === 'multi-line' ? 'lines' : 'text' };
}

/** The two lines that tell an operator what a row puts on the screen. */
export function wordsOn(row: Row, template: Template | undefined, values: Record<string, unknown> = row): string[] {
  const type = typeOf(row);
  if (type === 'note') return [String(row.f0 ?? '')];
  if (type === 'clip') return [clipIn(row).name];
  if (type === 'page') return [shortAddress(values), row.rowName ? layerOf(row) : ''];
  if (type === 'cut') return wordsOfCut(cutIn(row));
  const texts = fieldsOf(template, row)
    .filter(({ kind, hidden }) => ['text', 'lines', 'list'].includes(kind) && !hidden)
    .flatMap((field) => textOf(field, valueIn(values, field), isShown).split('\n'))
    .map((text) => text.trim())
    .filter(Boolean);
  return [texts[0] ?? '', texts.slice(1).join(' · ')];
}

const isShown = ({ hidden }: FieldSchema) => !hidden;

const wordsOfCut = (cut: Cut) => [cut.choice.name, [sourcesIn(cut), cut.switcher.name].filter(Boolean).join(' · ')];

export function nameOf(row: Row, template: Template | undefined): string {
  if (typeof row.rowName === 'string' && row.rowName) return row.rowName;
  return typeName(row) ?? template?.name ?? plainName(row.template);
}

/** What a row is called that has no template. */
function typeName(row: Row): string | undefined {
  const type = typeOf(row);
  if (type === 'clip') return clipKind(row);
  return { note: 'Note', page: 'Web page', cut: 'Switcher', graphic: undefined }[type];
}

/** A graphic that fills the picture, or places itself, stands where it stands. */
export function isPlaced(template: Template | undefined): boolean {
  const position = template?.templateDescriptor?.position;
  return !template?.isLivinghold && !(position?.mode === 'graphic-data' && !position.property);
}

/** Graphics of others stand where they were drawn, and nobody knows where that is in their frame. */
export const isMovedAsWhole = (template: Template | undefined) =>
  template?.templateDescriptor?.position?.mode === 'instance-transform';

/** Where a placement is in the picture: 0 to 1 from the left and from the top. */
export function spotOf(text: string): { x: number; y: number } {
  const { x, y, origin } = readPlacement(text);
  const [down, across] = [origin.split('-')[0], origin.split('-').at(-1)];
  return {
    x: share(x / 1920, across === 'right', across === 'center'),
    y: share(y / 1080, down === 'bottom', down === 'center'),
  };
}

function share(part: number, fromEnd: boolean, fromMiddle: boolean): number {
  const place = fromMiddle ? 0.5 + part : fromEnd ? 1 - part : part;
  return Math.min(1, Math.max(0, place));
}

/** What a row is and where it stands, beside the name that the operator gave it: "Lower third, bottom left". */
export function kindOf(row: Row, template: Template | undefined): string {
  const type = typeOf(row);
  if (type === 'page') return row.rowName ? 'Web page' : layerOf(row);
  if (type === 'cut') return row.rowName ? 'Switcher' : '';
  const kind = type === 'clip' ? clipKind(row) : template?.name;
  if (!kind) return '';
  const words =
    nameOf(row, template) === kind ? placeOf(row, template) : [kind, placeOf(row, template)].filter(Boolean).join(', ');
  return words.slice(0, 1).toUpperCase() + words.slice(1);
}

function placeOf(row: Row, template: Template | undefined): string {
  if (typeOf(row) === 'clip') return clipIn(row).transparent ? 'transparent' : '';
  if (!isPlaced(template)) return 'full frame';
  return isMovedAsWhole(template) ? movementOf(row.placement) : placeName(row.placement);
}

function movementOf(placement: string): string {
  const { x, y } = readPlacement(placement);
  return x || y ? 'moved' : 'as drawn';
}

function placeName(placement: string): string {
  const { x, y } = spotOf(placement);
  const third = (part: number, names: [string, string, string]) => names[Math.min(2, Math.floor(3 * part))];
  return `${third(y, ['top', 'middle', 'bottom'])} ${third(x, ['left', 'centre', 'right'])}`;
}

export function readPlacement(text: string): Placement {
  const [x, y, origin] = text.split(',');
  return { x: Number(x) || 0, y: Number(y) || 0, origin: origin || 'bottom-left' };
}
