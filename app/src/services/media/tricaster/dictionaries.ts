/*
 * Fetches what a TriCaster tells of its media and turns the playlists into clips. Requests go
 * through runMediaTask, which is given the connection, and carry a limit on time and size. The
 * answer stays raw bytes until parse gets it.
 */
import { parse } from '../../../parser/parse.ts';
import { ServiceError } from '../../../utils/errors.ts';
import { getConnectionSourceLabel } from '../../switchers/sourceTypes.ts';
import type { TricasterConnection } from '../../switchers/TricasterConnectionService.ts';
import { fetchTricaster } from '../../switchers/transport.ts';
import { runMediaTask } from '../deviceTasks.ts';
import type { DdrClip } from './ddrPlaylist.ts';

const MOST_BYTES = 8 * 1024 * 1024;
const LISTING_MS = 8000;

/** What a TriCaster tells of its media. */
export async function fetchDictionary(
  connection: TricasterConnection,
  key: 'filebrowser' | 'ddr_playlist',
  timeoutMs = LISTING_MS,
): Promise<Buffer> {
  const limits = { timeoutMs, maxBytes: MOST_BYTES };
  // The request is wrapped in a function so that runMediaTask decides when it starts.
  const { ok, status, buffer } = await runMediaTask(connection, () =>
    fetchTricaster(connection, `/v1/dictionary?key=${key}`, limits),
  );
  if (ok) return buffer;
  // The device's status goes into the message, while callers see 502: the failure lies with the
  // device, not with their request.
  throw new ServiceError(`${getConnectionSourceLabel(connection)} responded HTTP ${status}`, { statusCode: 502 });
}

/** The clips in the media players of a TriCaster. */
export async function fetchDdrPlaylistClips(connection: TricasterConnection, timeoutMs = 5000): Promise<DdrClip[]> {
  // The parser needs no more than these two fields, so the rest of the connection isn't passed
  // along.
  const { id, name } = connection;
  return parse('ddrPlaylist', await fetchDictionary(connection, 'ddr_playlist', timeoutMs), { id, name });
}
