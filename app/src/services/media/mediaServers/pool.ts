import type { Response } from 'undici';
import { ServiceError } from '../../../utils/errors.ts';
import { asText, recordFromJson } from '../../../utils/looseValues.ts';
import type { TricasterConnection } from '../../switchers/TricasterConnectionService.ts';
import { askDevice, type DeviceRequest, fetchTricaster } from '../../switchers/transport.ts';
import type { RelayRequest } from '../sources/MediaSource.ts';

const POOL = '/api/media-server/pool';
export const INVALID_LISTING = 'Media Server returned an invalid media list';
const LONGEST_ANSWER = 1024 * 1024;

/** What another desktop sends of a file in its pool. Only until its answer begins can it take too long. */
export async function streamFromPool(
  connection: TricasterConnection,
  mediaPath: string,
  { range, form, ...request }: RelayRequest & { timeoutMs?: number } = {},
): Promise<Response> {
  const query = new URLSearchParams({ path: mediaPath, ...form });
  const headers = { 'Accept-Encoding': 'identity', ...(range && { Range: range }) };
  const { response, end } = await askDevice(connection, `${POOL}/stream?${query}`, { ...request, headers });
  end();
  return response;
}

/** Has another desktop change its pool, and gives what it says of that; throws its own words when it didn't. */
export async function changePool(
  connection: TricasterConnection,
  path: string,
  request: DeviceRequest,
  unable: string,
): Promise<Record<string, unknown>> {
  const { ok, status, text } = await fetchTricaster(connection, POOL + path, { ...request, maxBytes: LONGEST_ANSWER });
  const answer = recordFromJson(text);
  if (ok && answer.success === true) return answer;
  throw new ServiceError(asText(answer.error) || `${unable} (${status})`, { statusCode: ok ? 502 : status });
}

export async function fetchPoolListing(connection: TricasterConnection): Promise<Buffer> {
  const { ok, status, truncated, buffer } = await fetchTricaster(connection, `${POOL}/list`);
  if (!ok) throw new ServiceError(`Media Server responded HTTP ${status}`, { statusCode: 502 });
  if (truncated) throw new ServiceError(INVALID_LISTING, { statusCode: 502 });
  return buffer;
}
