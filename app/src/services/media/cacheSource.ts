import { Readable } from 'node:stream';
import type { RecordBounds } from '../../../shared/recordLibrary.ts';
import { refusal } from '../../utils/errors.ts';
import type { TricasterConnection } from '../switchers/TricasterConnectionService.ts';
import { mediaSourceOf } from './sources/index.ts';
import type { ContentLook } from './sources/MediaSource.ts';

/** A file on its way to a copy, with what tells later whether it has changed. */
export type CacheSourceResponse = Readable & {
  /** 206 for the rest of a file. */
  statusCode: number;
  headers: { etag?: string; 'content-length'?: string; 'content-range'?: string };
  recordBounds?: RecordBounds;
  /** SHA-256 of the whole content, where the source was read once before to find it out. */
  torvaChecksum?: string;
};

export interface CacheSourceOptions extends ContentLook {
  /** With HEAD only what is told of the file. */
  method?: 'GET' | 'HEAD';
  /** The rest of a file, as `bytes=<first>-`. */
  range?: string | undefined;
  /** Some sources are read once before: not for a file that is larger than this. */
  mostBytes?: number;
}

export const tooLarge = () => refusal('Media file exceeds the configured cache limit', 507);

/** Opens a file of any source for a copy. */
export async function openMediaCacheSource(
  connection: TricasterConnection,
  mediaPath: string,
  { method = 'GET', range, mostBytes = Number.POSITIVE_INFINITY, ...look }: CacheSourceOptions = {},
): Promise<CacheSourceResponse> {
  const source = mediaSourceOf(connection, 'This media source cannot be synced to the local drive');
  const file = await source.open(connection, mediaPath);
  if (!file) throw refusal('Media file is not available from its source', 404);
  const { size } = file;
  if (!Number.isSafeInteger(size) || size < 1) throw refusal('Media file has an invalid size', 502);
  if (size > mostBytes) throw tooLarge();
  const start = range === undefined ? 0 : firstByteOf(range, size);
  const version = await file.version(look);
  const [, torvaChecksum] = /^sha256-(.+)/.exec(version) ?? [];
  const bytes = method === 'HEAD' ? Readable.from([]) : file.read(start ? { start } : undefined);
  bytes.on('error', () => {}); // whoever reads it is told, also when it breaks before that
  return Object.assign(bytes, {
    statusCode: range === undefined ? 200 : 206,
    headers: {
      etag: `"${version}"`,
      'content-length': String(size - start),
      ...(range !== undefined && { 'content-range': `bytes ${start}-${size - 1}/${size}` }),
    },
    recordBounds: file.bounds ?? { start: 0, end: null },
    ...(torvaChecksum && { torvaChecksum }),
  });
}

function firstByteOf(range: string, size: number): number {
  const [, first] = /^bytes=(\d+)-$/.exec(range) ?? [];
  if (first === undefined || Number(first) >= size) throw refusal('Invalid media download range');
  return Number(first);
}
