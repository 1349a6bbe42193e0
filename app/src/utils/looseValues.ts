import { asText, recordOf } from '../../shared/looseValues.ts';

export { asText, isRecord, limited, numericReading, percentDecoded, recordOf } from '../../shared/looseValues.ts';

/** What somebody typed, without the blanks around it; empty for what is no text. */
export function typedText(value: unknown): string {
  return typeof value === 'string' ? value.trim() : '';
}

/** The whole number at the start of a text ("24h" is 24), or NaN. */
export function leadingInteger(value: unknown): number {
  return Number.parseInt(asText(value), 10);
}

/** About how much memory a value takes: the letters of all its texts and keys. */
export function lettersIn(value: unknown): number {
  if (typeof value === 'string') return value.length;
  if (typeof value !== 'object' || value === null) return 1;
  return Object.entries(value).reduce((sum, [key, part]) => sum + key.length + lettersIn(part), 0);
}

const DEEPEST = 100;

/** Whether a value is nested deeper than anything people make; what is can be read, but not written out again. */
export function isTooDeep(value: unknown, room = DEEPEST): boolean {
  if (typeof value !== 'object' || value === null || ArrayBuffer.isView(value)) return false;
  return room === 0 || Object.values(value).some((member) => isTooDeep(member, room - 1));
}

/** The decimal number at the start of a text ("12.5s" is 12.5); NaN for what is neither text nor number. */
export function leadingNumber(value: unknown): number {
  return typeof value === 'number' || typeof value === 'string' ? Number.parseFloat(String(value)) : Number.NaN;
}

/** Like `leadingInteger`, and "0x1A" reads 26. */
export function leadingIntegerOrHex(value: unknown): number {
  const text = asText(value).trim();
  return Number.parseInt(text, /^[+-]?0x/i.test(text) ? 16 : 10);
}

export function isNothing(value: unknown): value is null | undefined {
  return value === null || value === undefined;
}

const MOST_VALUES = 100_000;

/**
 * The value of a JSON text that others wrote, also after a byte-order mark. One that could never be written out again
 * doesn't parse.
 */
export function parseForeignJson(text: string, mostValues = MOST_VALUES): unknown {
  if (hasMoreValues(text, mostValues)) throw new SyntaxError('The JSON holds too many values');
  const value: unknown = JSON.parse(text.replace(/^\uFEFF/, ''));
  if (isTooDeep(value)) throw new SyntaxError('The JSON is nested too deep');
  return value;
}

/** Whether a JSON text may hold more values than this. To parse millions of them takes seconds, to count them none. */
export const hasMoreValues = (text: string, most: number): boolean =>
  text.length > most && countValues(text, most) > most;

/** Counts no further than to the first above the most. */
export function countValues(text: string, most: number): number {
  let values = 0;
  for (const sign of [',', '[', '{']) {
    for (let at = text.indexOf(sign); at >= 0 && values <= most; at = text.indexOf(sign, at + 1)) values += 1;
  }
  return values;
}

/** The value of a JSON text; the fallback for no text and for what doesn't parse. */
export function parseJson(text: unknown, fallback: unknown): unknown {
  if (typeof text !== 'string' || !text) return fallback;
  try {
    return JSON.parse(text);
  } catch {
    return fallback;
  }
}

/** An object, also one written as JSON text; everything else gives an empty one. */
export function recordFromJson(given: unknown): Record<string, unknown> {
  return recordOf(parseJson(given, given));
}

/** A copy without the named keys. */
export function without(record: Record<string, unknown>, keys: ReadonlySet<string>): Record<string, unknown> {
  return Object.fromEntries(Object.entries(record).filter(([key]) => !keys.has(key)));
}
