import type { MediaType } from '../../../shared/media.ts';

const EXTENSIONS: Record<string, string> = {
  video: 'mov mp4 m4v webm avi mkv wmv mpeg mpg mxf ts m2ts mts flv f4v 3gp 3g2 ogv vob dv rm rmvb divx asf m2v',
  image: 'png jpg jpeg gif bmp tif tiff webp',
  audio: 'wav mp3 aif aiff m4a aac flac ogg opus wma',
};
const TYPES = new Map(
  Object.entries(EXTENSIONS).flatMap(([type, all]) =>
    all.split(' ').map((extension) => [extension, type as MediaType]),
  ),
);

function typeAtEnd(path: string): MediaType | undefined {
  const [, extension = ''] = /\.([a-z\d]+)$/i.exec(path) ?? [];
  return TYPES.get(extension.toLowerCase());
}

/** What a file is by its name, or by an address with more behind it; "media" when that doesn't tell. */
export const inferMediaType = (path: string): MediaType =>
  typeAtEnd(path) ?? typeAtEnd(path.replace(/[?#].*/s, '')) ?? 'media';

/** The same for every way to write a path: devices take either slash, and any case. */
export const normalizeMediaPath = (path: string): string =>
  path
    .trim()
    .replace(/[\\/]+/g, '\\')
    .toLowerCase();

/** The name of a file as people read it, wherever it lies. */
export function basename(path: string): string {
  return (path.split(/[\\/]/).at(-1) || path).replace(/\.[a-z\d]{1,6}$/i, '');
}

/** The same for the same file at the same place of a list, whenever it is listed. */
export function stableClipId(connectionId: number, value: string, index: number): string {
  const text = `${connectionId}:${value}:${index}`;
  let hash = 0;
  for (let at = 0; at < text.length; at += 1) hash = (Math.imul(hash, 31) + text.charCodeAt(at)) | 0;
  return `${connectionId}-${Math.abs(hash)}`;
}
