import { clipPicture, type MediaFile } from '../clipPicture.ts';
import { fileKey } from './files.ts';

const made = new Map<string, Promise<string | null>>();

/** The address of a file's picture; empty when there is none. */
export async function pictureOf(file: MediaFile, time: number | undefined, isWanted: () => boolean): Promise<string> {
  const key = `${fileKey(file)} ${time ?? ''}`;
  const making = made.get(key) ?? clipPicture(file, { time, isWanted });
  made.set(key, making);
  const picture = await making;
  if (picture !== null) return picture;
  // Whoever asked first is gone.
  if (made.get(key) === making) made.delete(key);
  return isWanted() ? pictureOf(file, time, isWanted) : '';
}
