import type { RecordBounds } from '../../../shared/recordLibrary.ts';
import { asText, isRecord, numericReading } from '../../utils/looseValues.ts';
import { connectionError } from './failures.ts';
import { mediaAssetId, mediaFileId } from './mediaPaths.ts';
import type { RecordValue } from './RecordLine.ts';
import { headerOf, type LibraryRequest, type LibraryResponse, request } from './requests.ts';
import type { RecordSessionHandle } from './SessionPool.ts';

export interface RecordSearchResult {
  /** Ids of assets. */
  hits: string[];
  total: number;
  /** `eq` when the total is exact. */
  relation: unknown;
}

/** The file that an asset plays; nothing when it plays none. */
export function fileIn({ input }: RecordValue): string | undefined {
  return isRecord(input) && input.type === 'file' && typeof input.file === 'string' ? input.file : undefined;
}

/** The seconds of its file that belong to an asset. */
export function boundsIn(source: RecordValue): RecordBounds {
  const [start, end] = [numericReading(source.start ?? undefined), numericReading(source.end ?? undefined)];
  const first = Number.isFinite(start) && start >= 0 ? start : 0;
  return { start: first, end: Number.isFinite(end) && end > first ? end : null };
}

/** The part that an asset plays, as long as it still plays the file that its path names. */
export async function readMediaSource(session: RecordSessionHandle, mediaPath: string): Promise<RecordBounds> {
  const source = await session.read(`${mediaAssetId(mediaPath)}:media.source`);
  if (fileIn(source) !== mediaFileId(mediaPath)) {
    throw connectionError('Media asset no longer refers to this file');
  }
  return boundsIn(source);
}

export async function search(
  session: RecordSessionHandle,
  count: number,
  query = 'types.keyword:media',
): Promise<RecordSearchResult> {
  const asked = JSON.stringify({ type: 'simple', query, hidden: null, user: session.userId, count });
  const { hits, total, relation, error } = await session.read(`${asked}:search?`, true);
  if (Array.isArray(hits) && Number.isFinite(total)) return { hits, total: total as number, relation };
  throw connectionError(asText(error) || 'Record library returned invalid search results');
}

/** Asks for a file as somebody who is logged in. */
export function requestFile(
  { settings, agent, token }: RecordSessionHandle,
  path: string,
  { headers, ...options }: LibraryRequest = {},
  through = agent,
): Promise<LibraryResponse> {
  const Cookie = `token=${encodeURIComponent(token)}`;
  return request(new URL(path, settings.url), through, { ...options, headers: { ...headers, Cookie } });
}

/** Nobody may read the file, or nobody yet: it has just been uploaded. */
export const FILE_REFUSED = 'RECORD_FILE_REFUSED';

/** Its bytes; 0 when the file is gone, null when the library can't say. */
export async function checkFileSize(session: RecordSessionHandle, remotePath: string): Promise<number | null> {
  const response = await requestFile(session, remotePath, { method: 'HEAD' });
  await response.body.dump();
  const { statusCode } = response;
  if (statusCode === 404 || statusCode === 410) return 0;
  if (statusCode >= 500) return null;
  if (statusCode !== 200) {
    const told = `Record file verification failed (HTTP ${statusCode}); the current index was kept`;
    throw connectionError(told, statusCode === 403 ? FILE_REFUSED : undefined);
  }
  const size = Number(headerOf(response, 'content-length') || Number.NaN);
  return Number.isSafeInteger(size) && size >= 0 ? size : null;
}
