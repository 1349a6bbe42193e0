/** Absent, null, false, 0, NaN or the empty text. */
export function isFalseLike(value: unknown): boolean {
  return !value;
}

/** The text form of a value; empty for absent and null. */
export function asText(value: unknown): string {
  return value === undefined || value === null ? '' : String(value);
}

/** The whole number at the start of a text ("24h" is 24), or NaN. */
export function leadingInteger(value: unknown): number {
  return Number.parseInt(asText(value), 10);
}

/** The numeric reading of a value within a range; what is no finite number gives the fallback. */
export function limited(value: unknown, min: number, max: number, fallback: number): number {
  const number = value === undefined ? Number.NaN : Number(value);
  return Number.isFinite(number) ? Math.min(max, Math.max(min, number)) : fallback;
}

export function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}
