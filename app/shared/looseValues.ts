/** What somebody outside sends as such a value: its members have these names, if any, and can be anything. */
export type Unread<Value> = Value extends readonly unknown[]
  ? unknown
  : Value extends object
    ? { readonly [Name in keyof Value]?: unknown }
    : unknown;
export type Sent<Value> = Unread<Value> | null | undefined;

export function isRecord<Value>(value: Value): value is Value & Members<NonNullable<Value>> {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

type Members<Value> = [keyof Value] extends [never] ? Record<string, unknown> : Partial<Value>;

/** The value where it is an object with members; an empty one for everything else. */
export function recordOf<Value>(value: Value): Members<NonNullable<Value>>;
export function recordOf(value: unknown): object {
  return isRecord(value) ? value : {};
}

/** What an address or a header has encoded; what isn't encoded well is taken as it stands. */
export function percentDecoded(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}

/** The text form of a value; empty for absent and null, and for lists and objects, which nobody types. */
export function asText(value: unknown): string {
  return value === undefined || typeof value === 'object' ? '' : String(value);
}

/** What an object has of its own by this name: every one has a "constructor" otherwise. */
export function memberOf(value: unknown, name: string): unknown {
  return isRecord(value) && Object.hasOwn(value, name) ? value[name] : undefined;
}

/** The number that a value spells as a whole: null and the empty text give 0, what spells none gives NaN. */
export function numericReading(value: unknown): number {
  return value === undefined || (typeof value === 'object' && value !== null) ? Number.NaN : Number(value);
}

/** The numeric reading of a value within a range; what is no finite number gives the fallback. */
export function limited(value: unknown, min: number, max: number, fallback: number): number {
  const number = numericReading(value);
  return Number.isFinite(number) ? Math.min(max, Math.max(min, number)) : fallback;
}
