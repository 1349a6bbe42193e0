import { stat } from 'node:fs/promises';
import { isDesktopRuntime } from '../../config/runtime.ts';
import { refusal } from '../errors.ts';
import { SerialQueue } from '../turns/SerialQueue.ts';
import { filesBelow } from './filesBelow.ts';

/** On the hosted service an account or a team may keep so much of a kind. */
const MOST_BYTES = 2 * 1024 ** 3;
/** An empty file takes its place in every list. */
const LEAST_BYTES = 4096;

export async function sizeBelow(folder: string): Promise<number> {
  const files = await filesBelow(folder, () => false);
  let size = 0;
  for (const file of files) size += Math.max(LEAST_BYTES, (await stat(file).catch(() => null))?.size ?? 0);
  return size;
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
  { place, taken, coming, most = MOST_BYTES }: Storing,
  store: () => Promise<Result>,
): Promise<Result> {
  if (isDesktopRuntime()) return store();
  return lines.run(place, async () => {
    if ((await taken()) + coming <= most) return store();
    throw refusal('There is no room left. Please delete something you no longer need', 413);
  });
}
