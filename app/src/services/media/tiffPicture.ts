import { isAbsolute } from 'node:path';
import { buffer } from 'node:stream/consumers';
import { messageOf } from '../../utils/errors.ts';
import type { MediaFile } from './sources/MediaSource.ts';

/** Of a file that isn't on this computer all of it is held in the memory. */
const MOST_BYTES = 100 * 1024 * 1024;

interface Wish {
  width: number;
  height?: number;
  format: 'png' | 'jpeg';
  quality?: number;
}

/**
 * A TIFF as other programs show it, no larger than wanted; null for everything that is left to ffmpeg. That makes green or
 * black pictures of those with JPEG or tiles in them, and doesn't know which side is up.
 */
export async function tiffPicture(
  { path, input, size, read }: MediaFile,
  { width, height, format, quality }: Wish,
): Promise<Buffer | null> {
  const isHere = isAbsolute(input);
  if (!/\.tiff?$/i.test(path) || (!isHere && size > MOST_BYTES)) return null;
  try {
    const { default: sharp } = await import('sharp');
    return await sharp(isHere ? input : await buffer(read()))
      .rotate()
      .resize({ width, height, fit: 'inside', withoutEnlargement: true })
      .toColourspace('srgb')
      .toFormat(format, format === 'png' ? { compressionLevel: 1 } : { quality })
      .toBuffer();
  } catch (error) {
    console.warn('[Media] A TIFF is left to ffmpeg:', messageOf(error));
    return null;
  }
}
