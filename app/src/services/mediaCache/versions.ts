import { createHash } from 'node:crypto';
import type { RecordBounds } from '../../../shared/recordLibrary.ts';
import { refusal } from '../../utils/errors.ts';
import type { CacheSourceResponse } from '../media/cacheSource.ts';
import { type SourceOwner, sourceIdentity } from '../media/sourceIdentity.ts';

/** One version of a file, as its source tells it. */
export interface CopyInfo {
  etag: string;
  size: number;
}

/** What is known of a copy beside its bytes. */
export interface CopyMetadata {
  info: CopyInfo;
  bounds: RecordBounds;
}

/** A file of a source; all its versions begin with the same key. */
export interface Medium {
  connection: SourceOwner;
  mediaPath: string;
}

const STRONG_ETAG = /^"[^"]+"$/;
const KEY = /^[\da-f]{64}$/;
const ENTRY = /^([\da-f]{64})-[\da-f]{64}\.[a-z\d]+$/;

const sha256 = (text: string) => createHash('sha256').update(text).digest('hex');

export const identity = (connection: SourceOwner, mediaPath: string): string =>
  sha256(JSON.stringify([...sourceIdentity(connection), mediaPath]));

export const isKey = (value: unknown): value is string => typeof value === 'string' && KEY.test(value);

/** The key that the name of a copy begins with; nothing for other files. */
export const keyIn = (name: string): string | undefined => ENTRY.exec(name)?.[1];

export function filename(connection: SourceOwner, mediaPath: string, info: CopyInfo): string {
  const [, extension = 'media'] = /\.([a-z\d]+)(?:[?#].*)?$/is.exec(mediaPath) ?? [];
  return `${versionedKey(identity(connection, mediaPath), info)}.${extension.toLowerCase()}`;
}

/** What a copy's name is before its extension. */
export const versionedKey = (key: string, { etag, size }: CopyInfo): string => `${key}-${sha256(`${etag}\0${size}`)}`;

export const isUsable = ({ etag, size }: Partial<CopyInfo>): boolean =>
  typeof etag === 'string' && STRONG_ETAG.test(etag) && Number.isSafeInteger(size) && size! > 0;

/** The version that a source answers with, if it can be told from others. */
export function versionIn({ statusCode, headers }: CacheSourceResponse): CopyInfo | null {
  const info = { etag: headers.etag ?? '', size: Number(headers['content-length']) };
  return statusCode === 200 && isUsable(info) ? info : null;
}

export function validator(answer: CacheSourceResponse): CopyInfo {
  const info = versionIn(answer);
  if (info) return info;
  throw refusal('Remote media does not provide a usable size and strong ETag for preloading', 502);
}
