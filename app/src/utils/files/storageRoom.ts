import { statfsSync, statSync } from 'node:fs';
import { stat } from 'node:fs/promises';
import { config } from '../../config/index.ts';
import { isDesktopRuntime } from '../../config/runtime.ts';
import { refusal } from '../errors.ts';
import { SerialQueue } from '../turns/SerialQueue.ts';
import { filesBelow } from './filesBelow.ts';

/** On the hosted service an account may keep so much, of all kinds together. */
const MOST_BYTES = 2 * 1024 ** 3;
/** An empty file takes its place in every list. */
const LEAST_BYTES = 4096;
/** Whoever signs in, deletes something or changes a word needs some of the disk; a small one keeps a fifth of itself. */
const RESERVE_BYTES = 1024 ** 3;

const NO_ROOM = 'There is no room left. Please delete something you no longer need';
const LITTLE_LEFT = 'The disk of this service is nearly full: nothing large can be stored now';

/** What each folder had when somebody last looked. */
const sizes = new Map<string, number>();

export async function sizeBelow(folder: string): Promise<number> {
  const files = await filesBelow(folder, () => false);
  let size = 0;
  for (const file of files) size += Math.max(LEAST_BYTES, (await stat(file).catch(() => null))?.size ?? 0);
  return size;
}

/** For `lastSizeBelow`. */
export async function countBelow(folder: string): Promise<void> {
  sizes.set(folder, await sizeBelow(folder));
}

/** For whoever can't wait for a walk through it. One that nobody has looked into yet counts from the next time. */
export function lastSizeBelow(folder: string): number {
  if (!sizes.has(folder)) {
    sizes.set(folder, 0);
    countBelow(folder).catch(() => sizes.delete(folder));
  }
  return sizes.get(folder)!;
}

/** What goes into a file that has holes needs less of the disk, and `part` of the reserve is enough for what can't wait. */
export function refuseOnFullDisk(place: string = config.paths.data, { holes = 0, part = 1 } = {}): void {
  const { bavail, blocks, bsize } = statfsSync(place);
  const free = bavail * bsize + holes - bytesOfLog();
  if (free < Math.min(RESERVE_BYTES, (blocks * bsize) / 5) * part) throw refusal(LITTLE_LEFT, 413);
}

/** What stands there has yet to find its place in the database. */
const bytesOfLog = () => statSync(`${config.database.path}-wal`, { throwIfNoEntry: false })?.size ?? 0;

export function refuseFullRoom(bytes: number, most: number = MOST_BYTES): void {
  if (bytes > most) throw refusal(NO_ROOM, 413);
}

interface Storing {
  /** Whose room it is: what goes there waits for each other, or all would see the same room. */
  place: string;
  taken: () => Promise<number>;
  coming: number;
  most?: number | undefined;
}
const lines = new SerialQueue();

/** Stores something, unless it would fill the disk that all others need, too. */
export function storeInRoom<Result>(
  { place, taken, coming, most }: Storing,
  store: () => Promise<Result>,
): Promise<Result> {
  if (isDesktopRuntime()) return store();
  return lines.run(place, async () => {
    refuseOnFullDisk();
    refuseFullRoom((await taken()) + coming, most);
    return store();
  });
}
