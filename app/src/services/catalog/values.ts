import { extname } from 'node:path';
import type { MediaType } from '../../../shared/media.ts';
import { parseStoredTime } from '../../../shared/storedTime.ts';
import { asText, isNothing, parseJson } from '../../utils/looseValues.ts';
import { inferMediaType } from '../media/mediaPaths.ts';

const MOST_TAGS = 30;

/** A list as it is, also written as JSON, or words with commas. */
export function normalizeTags(value: unknown): string[] {
  if (!Array.isArray(value)) {
    const text = asText(value);
    const list = parseJson(text, null);
    return normalizeTags(Array.isArray(list) ? list : text.split(','));
  }
  const tags = value.map((tag) => asText(tag).trim()).filter(Boolean);
  return [...new Set(tags)].slice(0, MOST_TAGS);
}

/** Hidden files have no extension. */
export const mediaType = (path: string): MediaType => inferMediaType(extname(path));

const MIME_TYPES: Record<string, string> = {
  'video/mp4': '.mp4 .m4v',
  'video/quicktime': '.mov',
  'video/webm': '.webm',
  'video/x-matroska': '.mkv',
  'audio/wav': '.wav',
  'audio/mpeg': '.mp3',
  'audio/mp4': '.m4a',
  'audio/aac': '.aac',
  'audio/flac': '.flac',
  'audio/ogg': '.ogg',
  'image/png': '.png',
  'image/jpeg': '.jpg .jpeg',
  'image/webp': '.webp',
  'image/gif': '.gif',
  'image/tiff': '.tif .tiff',
};
const BY_EXTENSION = new Map(
  Object.entries(MIME_TYPES).flatMap(([type, all]) => all.split(' ').map((extension) => [extension, type])),
);

export const mimeType = (path: string): string =>
  BY_EXTENSION.get(extname(path).toLowerCase()) ?? 'application/octet-stream';

export function normalizeId(value: unknown): number | null {
  const id = Number(/^\d+$/.exec(asText(value))?.[0]);
  return Number.isSafeInteger(id) && id > 0 ? id : null;
}

/** Milliseconds, also as text, or a written time. */
export function normalizeDate(value: unknown): string | null {
  const text = asText(value).trim();
  if (isNothing(value) || !text) return null;
  const number = Number(text);
  const time = new Date(Number.isNaN(number) ? (parseStoredTime(text) ?? Number.NaN) : number);
  return Number.isNaN(time.getTime()) ? null : time.toISOString();
}

/** Whose catalog: an account's own, or that of a team. */
export interface CatalogScope {
  userId: number | null;
  teamId: number | null;
}

export const scopeOf = (userId: unknown, teamId: unknown): CatalogScope => ({
  userId: normalizeId(userId),
  teamId: normalizeId(teamId),
});

export const scopeKey = ({ userId, teamId }: CatalogScope): string =>
  teamId === null ? `user:${userId ?? 0}` : `team:${teamId}`;
