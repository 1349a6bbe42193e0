import { clipPicture, type MediaFile } from '../../shared/clipPicture.ts';
import { fileKey } from '../model/clip.ts';

const WIDTH = 240;
const FRAMES = 6;
const made = new Map<string, Promise<string | null>>();

/** The address of a file's picture, or of several from all over it; empty when there is none. */
export async function pictureOf(file: MediaFile, isWanted: () => boolean, isFilm = false): Promise<string> {
  const key = `${fileKey(file)}:${isFilm}`;
  const frames = isFilm && file.type === 'video' ? FRAMES : 1;
  const making = made.get(key) ?? clipPicture(file, { width: WIDTH, frames, isWanted });
  made.set(key, making);
  const picture = await making;
  if (picture !== null) return picture;
  // Whoever asked first is gone.
  if (made.get(key) === making) made.delete(key);
  return isWanted() ? pictureOf(file, isWanted, isFilm) : '';
}
