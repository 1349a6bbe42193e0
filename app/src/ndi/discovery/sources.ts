import type { NdiSource } from '../../../shared/outputs.ts';
import { asText, isRecord } from '../../utils/looseValues.ts';

const MAX_NAME = 512;
const MAX_ADDRESS = 1024;

/** A source as somebody names it, by its name alone or with its address. */
export function sanitizeSource(value: unknown): NdiSource {
  if (typeof value === 'string') {
    const name = value.trim().slice(0, MAX_NAME);
    if (!name) throw new TypeError('NDI source name is required');
    return { name };
  }
  if (!isRecord(value)) throw new TypeError('NDI source must be a source name or { name, urlAddress }');
  const name = asText(value.name).trim().slice(0, MAX_NAME);
  if (!name) throw new TypeError('NDI source.name is required');
  return value.urlAddress ? { name, urlAddress: String(value.urlAddress).trim().slice(0, MAX_ADDRESS) } : { name };
}

const isLocal = ({ urlAddress = '' }: NdiSource) => /^(127\.0\.0\.1|localhost):/i.test(urlAddress);

/** The source of this name; on this computer when there are several. */
export function sourceNamed(sources: NdiSource[], name: string): NdiSource | undefined {
  const named = sources.filter((source) => source.name === name);
  return named.find(isLocal) ?? named[0];
}

/** What a finder reported, in order, each source once; entries that are none are left out. */
export function sourceList(values: unknown): NdiSource[] {
  const known = new Map<string, NdiSource>();
  for (const value of Array.isArray(values) ? values : []) {
    try {
      const source = sanitizeSource(value);
      known.set(`${source.name}\0${source.urlAddress ?? ''}`, source);
    } catch {
      // one malformed entry doesn't hide the others
    }
  }
  return [...known.values()].sort(
    (a, b) => a.name.localeCompare(b.name) || (a.urlAddress ?? '').localeCompare(b.urlAddress ?? ''),
  );
}
