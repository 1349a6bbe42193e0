import { parse } from '../../../parser/parse.ts';
import { LatestMap } from '../../../utils/kept/LatestMap.ts';
import { Remembered } from '../../../utils/kept/Remembered.ts';
import type { TricasterConnection } from '../../switchers/TricasterConnectionService.ts';
import { normalizeMediaPath } from '../mediaPaths.ts';
import { fetchDdrPlaylistClips, fetchDictionary } from './dictionaries.ts';
import { resolveMediaShare } from './mediaShares.ts';

/** What each TriCaster told of last. */
const told = new LatestMap<string, Set<string>>(100);
/** Whoever waits for the same answer gets it together. */
const asked = new Remembered<Set<string>>({ ageMs: 0, items: 100 });

/** Whether somebody may name that file of a TriCaster: it lies on one of these shares, or the device tells of it. */
export async function mayBeNamed(
  connection: TricasterConnection,
  mediaPath: string,
  shares: string[],
): Promise<boolean> {
  const share = resolveMediaShare(mediaPath)?.share;
  if (!share) return false;
  if (shares.includes(share)) return true;
  const device = `${connection.id}|${connection.url}`;
  const path = normalizeMediaPath(mediaPath);
  if (told.get(device)?.has(path)) return true;
  // a file may be newer than what the device told last
  const paths = await asked.get(device, () => pathsToldBy(connection));
  told.set(device, paths);
  return paths.has(path);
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
