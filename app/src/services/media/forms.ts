import { inferMediaType } from './mediaPaths.ts';
import type { Contents } from './readContents.ts';

/** How the page of an output gets a file: as it is, or made for it; "silent" is H.264 where nobody can read the sound. */
export type Form = 'file' | 'h264' | 'silent' | 'transparent' | 'sound' | 'png';

/** What browsers read themselves: containers by name and as ffmpeg calls them, and what may be in them. */
const PICTURES = { names: /\.(webm|mp4|m4v)$/i, containers: /^(mov,mp4|matroska)/, codecs: /^(h264|vp8|vp9|av1)$/ };
const SOUNDS = {
  names: /\.(wav|mp3|m4a|aac|flac|ogg|opus)$/i,
  containers: /^(mov,mp4|matroska|wav|mp3|aac|flac|ogg)/,
  codecs: /^(aac|mp3|flac|opus|vorbis|pcm_(u8|s16le|s24le|s32le|f32le|alaw|mulaw))$/,
};
const STILLS = { names: /\.(png|jpe?g|gif|bmp|webp)$/i, containers: /./, codecs: /^(a?png|mjpeg|gif|bmp|webp)$/ };

/** The form in which the page of an output can play a file. What nobody has looked into goes by its name. */
export function formFor(path: string, contents: Contents | null, keepsAlpha: boolean): Form {
  const type = inferMediaType(path);
  const isRead = ({ names, containers, codecs }: typeof PICTURES, codec: string | null | undefined) =>
    contents ? containers.test(contents.container) && codecs.test(codec ?? '') : names.test(path);
  if (type === 'image') return isRead(STILLS, contents?.picture) ? 'file' : 'png';
  if (type === 'audio' || (contents?.sound && !contents.picture))
    return isRead(SOUNDS, contents?.sound) ? 'file' : 'sound';
  // browsers show transparency only from WebM
  if (keepsAlpha) return /\.webm$/i.test(path) && isRead(PICTURES, contents?.picture) ? 'file' : 'transparent';
  const isAsShown = !contents?.isHlg && !contents?.isInterlaced;
  if (PICTURES.names.test(path) && isRead(PICTURES, contents?.picture) && isAsShown) return 'file';
  return contents?.sound === 'none' ? 'silent' : 'h264';
}
