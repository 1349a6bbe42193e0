import { createHash } from 'node:crypto';
import { refusal } from '../../utils/errors.ts';
import { asText } from '../../utils/looseValues.ts';
import { sourceTypeOf } from '../switchers/sourceTypes.ts';
import { normalizeId } from './values.ts';

interface Source {
  id: number;
  url: string;
  source_type?: string | null;
}

/** An ATEM has no files. */
export const isCatalogSource = (source: Pick<Source, 'source_type'>): boolean =>
  sourceTypeOf(source) !== 'blackmagic_atem';

/** Stands for the files of this desktop's own pool, which no source has listed. */
export const OWN_POOL = '';

/** Names a source by what it is, so that its files are the same ones for whoever has a connection to it. */
export function sourceKeyForConnection(source: Source, ownerUserId: unknown): string {
  const type = (source.source_type || 'tricaster').toLowerCase();
  const identity = [type, type === 'local_folder' ? folderIdentity(source.url) : hostIdentity(source.url, type)];
  if (type === 'record_library') {
    const owner = normalizeId(ownerUserId);
    if (!owner || !source.id) throw refusal('Record library source owner and connection are required');
    identity.push(String(owner), String(source.id));
  }
  return createHash('sha256').update(identity.join('\0')).digest('hex');
}

const slashed = (url: string) => asText(url).trim().replaceAll('\\', '/');
const folderIdentity = (folder: string) => slashed(folder).replace(/\/+$/, '').toLowerCase();

/** A TriCaster is one source whatever its address ends with. */
function hostIdentity(url: string, type: string): string {
  const address = url.trim();
  const parsed = URL.canParse(address) ? new URL(address) : null;
  // "studio:5951" parses, as a scheme and a path
  if (!parsed?.hostname) {
    return slashed(address)
      .toLowerCase()
      .replace(/^https?:\/\//, '')
      .split(/[/?#]/)[0]!;
  }
  const { hostname, port, pathname } = parsed;
  const path = type === 'tricaster' ? '' : pathname.replace(/\/+$/, '');
  return `${hostname}${port && `:${port}`}${path}`.toLowerCase();
}
