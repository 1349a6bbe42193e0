import { inferMediaType } from './mediaPaths.ts';
import type { Contents } from './readContents.ts';
import type { MediaFile } from './sources/MediaSource.ts';

/** Why a file can't be played at all, in the words of its row; null as long as nothing speaks against it. */
export function faultOf(file: MediaFile | null, contents: Contents | null): string | null {
  if (!file) return 'File is gone';
  if (file.size === 0) return 'File is empty';
  if (!contents) return null;
  if (!contents.container) return 'File can’t be read';
  const { picture, sound } = contents;
  const isSound = inferMediaType(file.path) === 'audio' || !picture;
  return [null, 'none'].includes(isSound ? sound : picture) ? 'Format unknown' : null;
}
