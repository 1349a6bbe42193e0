import { clipPicture, type MediaFile } from '../clipPicture.ts';
import { createStore } from '../store.ts';
import { contentKey, fileKey } from './files.ts';

/** A source that was away may be back, but a list must not ask for all that is missing whenever somebody scrolls. */
export const MISSING_MS = 15_000;
const made = new Map<string, Promise<string | null>>();
/** How often files were replaced while this page was open, by `fileKey`. */
export const replaced = createStore<{ times: Readonly<Record<string, number>> }>({ times: {} });

/** Its pictures are of a file that isn't there any more. */
export function forgetPictures(file: Pick<MediaFile, 'connectionId' | 'path'>): void {
  const name = fileKey(file);
  for (const key of made.keys()) if (key.startsWith(`${name}:`)) made.delete(key);
  const { times } = replaced.get();
  replaced.set({ times: { ...times, [name]: (times[name] ?? 0) + 1 } });
}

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
