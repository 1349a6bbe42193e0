import { clipPicture, type MediaFile } from '../clipPicture.ts';
import { contentKey } from './files.ts';

/** A source that was away may be back, but a list must not ask for all that is missing whenever somebody scrolls. */
export const MISSING_MS = 15_000;
const made = new Map<string, Promise<string | null>>();

/** The address of a file's picture; empty when there is none. */
export async function pictureOf(file: MediaFile, time: number | undefined, isWanted: () => boolean): Promise<string> {
  const key = `${contentKey(file)} ${time ?? ''}`;
  const making = made.get(key) ?? make(key, clipPicture(file, { time, isWanted }));
  const picture = await making;
  if (picture !== null) return picture;
  // Whoever asked first is gone.
  if (made.get(key) === making) made.delete(key);
  return isWanted() ? pictureOf(file, time, isWanted) : '';
}

function make(key: string, making: Promise<string | null>): Promise<string | null> {
  made.set(key, making);
  void making.then((picture) => picture === '' && setTimeout(() => made.delete(key), MISSING_MS));
  return making;
}
