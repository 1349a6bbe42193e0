import { refusal } from '../../utils/errors.ts';
import { asText, isNothing, leadingInteger, leadingIntegerOrHex } from '../../utils/looseValues.ts';

/** Refuses the request unless every value was sent, null included. */
export function needPresent(message: string, ...values: unknown[]): void {
  if (values.includes(undefined)) throw refusal(message);
}

/** Refuses the request when a value is absent, null, false, 0 or the empty text. */
export function needFilled(message: string, ...values: unknown[]): void {
  if (!values.every(Boolean)) throw refusal(message);
}

/** The timeline group a request names. */
export function groupOf(bucketId: unknown, message = 'missing bucketId'): string {
  const group = bucketId ? asText(bucketId) : '';
  needFilled(message, group);
  return group;
}

export function needList(message: string, value: unknown): unknown[] {
  if (!Array.isArray(value)) throw refusal(message);
  return value;
}

/** The rundown a request names; undefined for the working one. */
export function rundownIdOf(value: unknown): number | undefined {
  return isNothing(value) || value === '' ? undefined : checkedRundownId(leadingInteger(value));
}

/** The same for a new order, which also reads hexadecimal ids and refuses the empty text. */
export function rundownIdOfOrder(value: unknown): number | undefined {
  return isNothing(value) ? undefined : checkedRundownId(leadingIntegerOrHex(value));
}

function checkedRundownId(id: number): number | undefined {
  if (Number.isNaN(id)) throw refusal('invalid playlistId');
  return id || undefined;
}
