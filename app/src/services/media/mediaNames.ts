import { basename, extname } from 'node:path';
import { refusal } from '../../utils/errors.ts';
import { inferMediaType } from './mediaPaths.ts';

// biome-ignore lint/suspicious/noControlCharactersInRegex: file systems refuse these as well
const FORBIDDEN = /[<>:"/\\|?*\u0000-\u001f]+/g;
const LONGEST = 240;

/** A file name that every source takes, as close to the given one as can be. */
export function sanitizeMediaFileName(name = 'media'): string {
  const own = basename(name.replaceAll('\0', '')).trim();
  const safe = own.replace(FORBIDDEN, '_').replace(/\s+/g, ' ').replace(/^\.+/, '').trim();
  return safe ? shortened(safe) : `media-${Date.now()}`;
}

/** File systems take 255 bytes, and a number may have to fit in as well. */
function shortened(name: string): string {
  const [, stem = '', extension = ''] = /^(.+?)(\.[^.]{1,16})?$/.exec(name) ?? [];
  const letters = [...stem].slice(0, LONGEST);
  while (Buffer.byteLength(letters.join('') + extension) > LONGEST) letters.pop();
  return letters.join('') + extension;
}

interface NamedMedia {
  name?: string;
  path?: string;
  filename?: string;
}

/** The name for a copy: a title is no path, and the file's own ending tells what it is, whatever people call it. */
export function resolveMediaUploadFileName({ name, path, filename }: NamedMedia, sourcePath: string): string {
  const requested = name?.trim().replace(/[\\/]+/g, '_') || lastPart(sourcePath) || 'media';
  const endings = [path, filename, sourcePath].map((known) => extname(lastPart(known ?? '')));
  const ending = endings.find((one) => inferMediaType(one) !== 'media') ?? '';
  const hasIt = requested.toLowerCase().endsWith(ending.toLowerCase());
  return sanitizeMediaFileName(hasIt ? requested : requested + ending);
}

const lastPart = (path: string) => path.split(/[\\/]/).findLast(Boolean) ?? '';

/** The collection for a copy: it may lie in a folder whose name another system refuses. */
export const collectionOfCopy = (folder: string): string => partsOf(folder).map(sanitizeMediaFileName).join('/');

const partsOf = (folder: string) =>
  folder
    .split(/[\\/]/)
    .map((part) => part.trim())
    .filter(Boolean);

/** Where a collection lies below the root of its source, with `/`; empty for the root itself. */
export function normalizeCollectionPath(collection: string): string {
  const parts = partsOf(collection);
  const isInvalid = (part: string) => part === '.' || part === '..' || part.search(FORBIDDEN) >= 0;
  if (parts.some(isInvalid)) throw refusal('Collection path is invalid');
  return parts.join('/');
}
