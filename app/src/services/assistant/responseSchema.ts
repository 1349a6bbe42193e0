/*
 * Builds the formats that a provider is asked to answer in, and turns an answer in the strict one
 * back into ordinary operations. The schema is derived from COMMANDS, and unpacking looks up the
 * same fields to learn which may be absent. generateBatch unpacks before it has the batch checked,
 * so values of an unexpected shape mostly pass through unchanged for that check to judge.
 */
import { COMMANDS, type CommandName } from '../../../shared/designer/assistant/commands.ts';
import { type Fields, isOptional, objectSchema, oneOf, text } from '../../../shared/designer/assistant/fields.ts';
import { isStyleKey } from '../../../shared/designer/assistant/style.ts';
import { refusal } from '../../utils/errors.ts';
import { isRecord } from '../../utils/looseValues.ts';

/**
 * Each command's name becomes the one value its type may have, which tells the alternatives of
 * anyOf apart.
 */
const commandSchemas = Object.entries(COMMANDS).map(([name, fields]) => objectSchema({ type: oneOf(name), ...fields }));

/** The assistant's answer for providers that keep to a schema. There every field is present, and null means absent. */
export const AI_RESPONSE_SCHEMA = objectSchema({
  summary: text,
  operations: { schema: { type: 'array', items: { anyOf: commandSchemas } }, faultOf: () => '' },
});

export const STRICT_FORMAT = {
  type: 'json_schema',
  json_schema: { name: 'torva_operations', strict: true, schema: AI_RESPONSE_SCHEMA },
};
export const JSON_FORMAT = { type: 'json_object' };

type Loose = Record<string, unknown>;

/** An answer that kept to the schema, as the document's operations know it. */
export function unpackStructured(result: unknown): unknown {
  if (!isRecord(result) || !Array.isArray(result.operations)) return result;
  return { ...result, operations: result.operations.map((operation) => unpackOperation(operation)) };
}

function unpackOperation(operation: unknown): unknown {
  if (!isRecord(operation)) return operation;
  const type = String(operation.type);
  // hasOwn keeps a type such as "constructor" from finding something inherited by the object.
  const fields: Fields = Object.hasOwn(COMMANDS, type) ? COMMANDS[type as CommandName] : {};
  // Null is dropped only where a field is optional. In a required field it stays, so that the
  // check can still see it.
  const unpacked = withoutNulls(operation, (name) => isOptional(fields[name]));
  if (typeof unpacked.style === 'object' && unpacked.style) unpacked.style = unpackStyle(unpacked.style);
  if (type === 'tween' && Array.isArray(unpacked.frames)) unpacked.frames = unpacked.frames.map(unpackFrame);
  if (type === 'barChart' && Array.isArray(unpacked.bars)) unpacked.bars = unpacked.bars.map(unpackBar);
  return unpacked;
}

const unpackFrame = (frame: unknown) =>
  isRecord(frame) && frame.style !== undefined ? { ...frame, style: unpackStyle(frame.style) } : frame;
const unpackBar = (bar: unknown) => (isRecord(bar) ? withoutNulls(bar, (name) => name === 'label') : bar);
const withoutNulls = (record: Loose, mayLack: (name: string) => boolean): Loose =>
  Object.fromEntries(Object.entries(record).filter(([name, value]) => value !== null || !mayLack(name)));

/**
 * Takes both forms of a style. A list entry with property p and value 5 becomes p: 5, while a
 * record just loses its nulls, as when the provider was asked for plain JSON. What is neither is
 * returned as it came.
 */
export function unpackStyle(style: unknown): unknown {
  if (!Array.isArray(style)) return isRecord(style) ? withoutNulls(style, () => true) : style;
  const unpacked: Loose = {};
  for (const entry of style) {
    const property = isRecord(entry) && entry.property;
    if (!isStyleKey(property)) throw refusal('Unsupported structured style property.');
    // Otherwise the later entry would silently replace the earlier one. This refusal isn't told to
    // the provider as a fault; it ends generateBatch.
    if (property in unpacked) throw refusal('Duplicate structured style property.');
    unpacked[property] = (entry as Loose).value;
  }
  return unpacked;
}
