/*
 * Builds a value from a schema's defaults, going down through nested properties and leaving out
 * those that give none.
 */
import { isRecord, recordOf } from './looseValues.ts';

export const copyOf = <Value>(value: Value): Value => (value === undefined ? value : JSON.parse(JSON.stringify(value)));

/** The value that a JSON schema gives by its defaults, or nothing. */
export function getSchemaDefaults(schema: unknown): unknown {
  if (!isRecord(schema)) return undefined;
  // An object's own default wins whole: defaults of its properties aren't merged in.
  if (Object.hasOwn(schema, 'default')) return copyOf(schema.default);
  if (schema.type !== 'object' && !schema.properties) return undefined;
  const defaults = Object.entries(recordOf(schema.properties)).map(([name, node]) => [name, getSchemaDefaults(node)]);
  return Object.fromEntries(defaults.filter(([, value]) => value !== undefined));
}
