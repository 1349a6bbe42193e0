import type { MediaType } from './media.ts';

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
