import type { RawData } from 'ws';

/** Stands between the parts of a message. */
export const SEPARATOR = '\x1f';
/** A first byte above this begins a header; what it is more is the header's length. */
const NO_HEADER = 128;

/** What the library says: topic, action, and what belongs to them. */
export function partsOf(message: RawData, isBinary: boolean): string[] {
  const bytes = message as Buffer;
  const first = bytes[0] ?? 0;
  const header = isBinary && first > NO_HEADER ? first - NO_HEADER : 0;
  if (header > bytes.length) throw new Error('Invalid record protocol message');
  return bytes.toString('utf8', header).split(SEPARATOR);
}
