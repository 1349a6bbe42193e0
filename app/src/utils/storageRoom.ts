import { stat } from 'node:fs/promises';
import { isDesktopRuntime } from '../config/runtime.ts';
import { refusal } from './errors.ts';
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

/** Refuses what would fill the disk that all others need, too. */
export async function requireRoom(taken: () => Promise<number>, coming: number, most = MOST_BYTES): Promise<void> {
  if (isDesktopRuntime() || (await taken()) + coming <= most) return;
  throw refusal('There is no room left. Please delete something you no longer need', 413);
}
