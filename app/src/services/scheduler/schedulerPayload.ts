import { refusal } from '../../utils/errors.ts';
import { isTooDeep, leadingInteger, parseJson } from '../../utils/looseValues.ts';

const LONGEST_JSON = 75_000;

/** A JSON value that a page sent as itself or as text; what is neither object nor list gives the fallback. */
export function parseSchedulerJsonPayload(value: unknown, fallback: unknown): unknown {
  if (value === undefined) return undefined;
  if (typeof value === 'string') return value.trim() ? parseJson(value, fallback) : fallback;
  return typeof value === 'object' && value !== null ? value : fallback;
}

/** The text to store: nothing for an absent value. What is too long is refused, so that nobody believes it kept. */
export function serializeSchedulerJsonPayload(
  value: unknown,
  fallback: unknown,
  maxLength = LONGEST_JSON,
): string | undefined {
  const parsed = parseSchedulerJsonPayload(value, fallback);
  if (parsed === undefined) return undefined;
  const text = JSON.stringify(isTooDeep(parsed) ? fallback : (parsed ?? fallback));
  if (text.length > maxLength) throw refusal('The plan or the list of people is too long for one booking', 413);
  return text;
}

export function parseLoopFlag(value: unknown): boolean {
  return value === true || value === 1 || value === '1' || value === 'true';
}

/** The half hour of the day, 0 to 47. */
export function parseHourValue(value: unknown): number | null {
  const slot = leadingInteger(value);
  return slot >= 0 && slot <= 47 ? slot : null;
}
