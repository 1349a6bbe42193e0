/*
 * Narrows values of unknown type to what the action browser works with; each check returns the
 * usable value or throws an error with a readable message.
 */
import { asText } from '../utils/looseValues.ts';
import type { RenderTarget } from './frames.ts';

const MAX_PRIORITY = 999;
const MAX_ROW_KEY = 4096;

/** An address that the action browser may show: of the web, and none of this system's own. */
export function guestUrl(value: unknown, isLocalAppUrl: (url: string) => boolean): string {
  // Text that is no absolute address already throws here. The parsed href is what gets compared
  // and returned, so both see the same normalised spelling.
  const url = new URL(asText(value).trim());
  if (!['http:', 'https:'].includes(url.protocol) || url.username || url.password) {
    throw new Error('Enter an HTTP or HTTPS address without embedded credentials.');
  }
  if (isLocalAppUrl(url.href)) throw new Error('The local Torva control server cannot be opened here.');
  return url.href;
}

export function renderTarget(value: unknown): RenderTarget {
  if (value === '1' || value === '2' || value === 'both') return value;
  throw new Error('Invalid render target.');
}

export function browserPriority(value: unknown): number {
  // Only a missing value gets the default; null and '5' throw, because Number.isInteger converts
  // nothing.
  if (value === undefined) return -1;
  if (Number.isInteger(value) && Math.abs(value as number) <= MAX_PRIORITY) return value as number;
  throw new Error('Invalid Webpage Z-priority.');
}

export function browserRow(value: unknown): string {
  if (typeof value === 'string' && value && value.length <= MAX_ROW_KEY) return value;
  throw new Error('Invalid browser row.');
}
