/*
 * Provides the building blocks from which commands are described. Each block pairs a JSON Schema
 * with a check that returns a message, and carries the type of its value for the compiler. Larger
 * blocks are composed from smaller ones, so faults found deep inside are passed outwards with the
 * field name or list position put in front. Schema and check are separate and must be kept in step
 * by hand.
 */
import { isRecord } from '../../looseValues.ts';
import { type AiStyle, faultOfStyle, numericRanges, TEXT_KEYS } from './style.ts';

/** One field of a command: what may stand in it, for us and for providers that keep to a JSON Schema. */
export interface Field<Value> {
  schema: object;
  /** What is wrong with a value; empty when nothing is. */
  faultOf(value: unknown): string;
  /** Never there; it carries the type. */
  value?: Value;
}

interface OptionalField<Value> extends Field<Value> {
  isOptional: true;
}

export type Fields = Readonly<Record<string, Field<unknown>>>;
/**
 * Maps each optional key to itself and the others to never; indexing by all keys then leaves just
 * the optional names.
 */
type OptionalKey<All> = { [Key in keyof All]: All[Key] extends { isOptional: true } ? Key : never }[keyof All];
type ValueOf<One> = One extends Field<infer Value> ? Value : never;

/** The object that has these fields. */
export type Filled<All> = { [Key in Exclude<keyof All, OptionalKey<All>>]: ValueOf<All[Key]> } & {
  [Key in OptionalKey<All>]?: ValueOf<All[Key]>;
};

/**
 * Tells by the presence of the marker, so it also accepts undefined.
 */
export const isOptional = (field: Field<unknown> | undefined) => field !== undefined && 'isOptional' in field;

export const text: Field<string> = {
  schema: { type: 'string' },
  faultOf: (value) => (typeof value === 'string' ? '' : 'must be a string'),
};

export const number: Field<number> = {
  schema: { type: 'number' },
  // Number.isFinite converts nothing: "80" is refused, as are NaN and the infinities.
  faultOf: (value) => (Number.isFinite(value) ? '' : 'must be a JSON number'),
};

export const ids: Field<string[]> = {
  schema: { type: 'array', items: text.schema },
  // An empty list is refused too, so commands that take ids can count on at least one.
  faultOf: (value) =>
    Array.isArray(value) && value.length > 0 && value.every((id) => typeof id === 'string')
      ? ''
      : 'must be a list of layer identifiers',
};

export const oneOf = <Value extends string>(...values: Value[]): Field<Value> => ({
  schema: { type: 'string', enum: values },
  faultOf: (value) => (values.some((one) => one === value) ? '' : `must be one of ${values.join(', ')}`),
});

const styleEntry = (property: Field<string>, value: Field<unknown>) => objectSchema({ property, value });

/** Strict schemas know no object with only some of its fields, so there a style is a list of entries. */
export const style: Field<AiStyle> = {
  schema: {
    type: 'array',
    items: {
      anyOf: [styleEntry(oneOf(...Object.keys(numericRanges)), number), styleEntry(oneOf(...TEXT_KEYS), text)],
    },
  },
  faultOf: faultOfStyle,
};

export const object = <All extends Fields>(fields: All): Field<Filled<All>> => ({
  schema: objectSchema(fields),
  faultOf: (value) => faultOfFields(value, fields),
});

export const listOf = <Value>(item: Field<Value>): Field<Value[]> => ({
  schema: { type: 'array', items: item.schema },
  faultOf(value) {
    if (!Array.isArray(value)) return 'must be a list';
    // A non-empty message counts as found. Positions are told from 1: a list of numbers holding 1
    // and "a" gives "is wrong at 2: must be a JSON number".
    const at = value.findIndex((one) => item.faultOf(one));
    return at < 0 ? '' : `is wrong at ${at + 1}: ${item.faultOf(value[at])}`;
  },
});

/**
 * Only the schema gains null. The check remains that of the wrapped field, so leaving the field
 * out is what faultOfFields accepts as absence.
 */
export const optional = <Value>(field: Field<Value>, description?: string): OptionalField<Value> => ({
  ...field,
  schema: { anyOf: [field.schema, { type: 'null' }], ...(description && { description }) },
  isOptional: true,
});

export function faultOfFields(value: unknown, fields: Fields): string {
  if (!isRecord(value)) return 'must be an object';
  // Unknown names are looked for before the known fields are checked. Object.hasOwn keeps
  // inherited names such as "constructor" from passing as fields.
  const unknown = Object.keys(value).find((name) => !Object.hasOwn(fields, name));
  if (unknown) return `has no field ${JSON.stringify(unknown)}`;
  for (const [name, field] of Object.entries(fields)) {
    // A required field that is missing is not skipped: its own check receives undefined and gives
    // a message such as "id must be a string".
    if (value[name] === undefined && isOptional(field)) continue;
    const fault = field.faultOf(value[name]);
    if (fault) return `${name} ${fault}`;
  }
  return '';
}

/**
 * Lists every property as required, optional ones included; their schema allows null instead of
 * absence. As a hoisted function it can be called while the constants above are being set up.
 */
export function objectSchema(properties: Fields) {
  return {
    type: 'object',
    properties: Object.fromEntries(Object.entries(properties).map(([name, { schema }]) => [name, schema])),
    required: Object.keys(properties),
    additionalProperties: false,
  };
}
