import { Readable } from 'node:stream';
import { refusal } from '../../utils/errors.ts';
import type { TricasterConnection } from '../switchers/TricasterConnectionService.ts';
import { mediaSourceOf } from './sources/index.ts';

/** A file on its way to a copy, with what tells later whether it has changed. */
export type CacheSourceResponse = Readable & {
  statusCode: 200;
  headers: { etag: string; 'content-length': string };
  /** Seconds that belong to the clip; without an end, all. */
  recordBounds: { start: number; end: number | null };
  /** SHA-256 of the content, where the source was read once before to find it out. */
  torvaChecksum?: string;
};

/** Opens a whole file of any source for a copy; with HEAD only what is told of it. */
export async function openMediaCacheSource(
  connection: TricasterConnection,
  mediaPath: string,
  { method = 'GET' }: { method?: 'GET' | 'HEAD' } = {},
): Promise<CacheSourceResponse> {
  const source = mediaSourceOf(connection, 'This media source cannot be synced to the local drive');
  const file = await source.open(connection, mediaPath);
  if (!file) throw refusal('Media file is not available from its source', 404);
  if (!Number.isSafeInteger(file.size) || file.size < 1) throw refusal('Media file has an invalid size', 502);
  const version = await file.version();
  const [, torvaChecksum] = /^sha256-(.+)/.exec(version) ?? [];
  return Object.assign(method === 'HEAD' ? Readable.from([]) : file.read(), {
    statusCode: 200 as const,
    headers: { etag: `"${version}"`, 'content-length': String(file.size) },
    recordBounds: { start: 0, end: null },
    ...(torvaChecksum && { torvaChecksum }),
  });
}
