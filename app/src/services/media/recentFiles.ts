import { LatestMap } from '../../utils/kept/LatestMap.ts';
import type { TricasterConnection } from '../switchers/TricasterConnectionService.ts';
import { mediaSourceOf } from './sources/index.ts';
import type { MediaFile } from './sources/MediaSource.ts';

/** Controllers look at the files of their rows more often than that. */
const AGE_MS = 2 * 60_000;

const seen = new LatestMap<string, { file: MediaFile; at: number }>(5000);
const keyOf = ({ id, url }: TricasterConnection, mediaPath: string) => [id, url, mediaPath].join('\0');

/** Opens a file of a source, and remembers it for whoever is on air. */
export async function openMedia(connection: TricasterConnection, mediaPath: string): Promise<MediaFile | null> {
  const file = await mediaSourceOf(connection).open(connection, mediaPath);
  if (file) seen.set(keyOf(connection, mediaPath), { file, at: performance.now() });
  return file;
}

/** The file as somebody saw it a moment ago: to ask another machine anew takes the road there and back. */
export function recentFile(connection: TricasterConnection, mediaPath: string): MediaFile | undefined {
  const { file, at } = seen.get(keyOf(connection, mediaPath)) ?? {};
  return at !== undefined && performance.now() < at + AGE_MS ? file : undefined;
}
