import { parse } from '../../../parser/parse.ts';
import { Remembered } from '../../../utils/Remembered.ts';
import type { TricasterConnection } from '../../switchers/TricasterConnectionService.ts';
import { normalizeMediaPath } from '../mediaPaths.ts';
import { fetchDdrPlaylistClips, fetchDictionary } from './dictionaries.ts';
import { resolveMediaShare } from './mediaShares.ts';

const told = new Remembered<Set<string>>({ ageMs: 2 * 60_000, items: 100 });

/** Whether somebody may name that file of a TriCaster: it lies on one of these shares, or the device tells of it. */
export async function mayBeNamed(
  connection: TricasterConnection,
  mediaPath: string,
  shares: string[],
): Promise<boolean> {
  const share = resolveMediaShare(mediaPath)?.share;
  if (!share) return false;
  if (shares.includes(share)) return true;
  const { id, url, updated_at } = connection;
  const paths = await told.get(`${id}|${updated_at}|${url}`, () => pathsToldBy(connection));
  return paths.has(normalizeMediaPath(mediaPath));
}

async function pathsToldBy(connection: TricasterConnection): Promise<Set<string>> {
  const { id, name, target_ddr } = connection;
  const [document, played] = await Promise.all([
    fetchDictionary(connection, 'filebrowser'),
    fetchDdrPlaylistClips(connection),
  ]);
  const files = await parse('filebrowser', document, { id, name, target_ddr }, []);
  return new Set([...files, ...played].map(({ path }) => normalizeMediaPath(path)));
}
