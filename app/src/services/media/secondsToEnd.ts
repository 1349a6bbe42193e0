import { clipActionOf, lengthOf, secondsOf } from '../../../shared/clipCommands.ts';
import { isStill, type NdiVideoCommand } from '../../../shared/media.ts';
import type { TricasterConnection } from '../switchers/TricasterConnectionService.ts';
import { contentsOf } from './contents.ts';
import { openMedia } from './recentFiles.ts';

/** Whether a command plays a clip to the end of its file, wherever that is. */
export const playsToEnd = (clip: NdiVideoCommand): boolean =>
  clipActionOf(clip) === 'play' && !isStill(clip) && lengthOf(clip) === 0;

/** How long such a clip plays, by its file as it is now; undefined when nobody can tell. */
export async function secondsToEnd(
  connection: TricasterConnection,
  { path = '', trimStart }: NdiVideoCommand,
): Promise<number | undefined> {
  const file = await openMedia(connection, path);
  const seconds = file && !file.bounds ? (await contentsOf(file))?.seconds : null;
  return seconds ? Math.max(0, seconds - secondsOf(trimStart)) : undefined;
}
