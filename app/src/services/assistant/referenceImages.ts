/*
 * Checks the pictures sent with a request one by one, by length, form, signature and encoding, and
 * wraps each as a part of a chat message.
 */
import { refusal } from '../../utils/errors.ts';
import { recordOf } from '../../utils/looseValues.ts';

const MOST_IMAGES = 3;
const MOST_CHARACTERS = 2_800_000;
const MOST_BYTES = 6_000_000;
const DATA_URL = /^data:image\/(png|jpeg|webp);base64,([A-Za-z0-9+/]*={0,2})$/;

const SIGNATURES: Record<string, (image: Buffer) => boolean> = {
  png: (image) => image.subarray(0, 8).toString('hex') === '89504e470d0a1a0a',
  jpeg: (image) => image.subarray(0, 3).toString('hex') === 'ffd8ff',
  // Bytes 4 to 7 hold the length of the RIFF container, which differs from file to file, so they
  // are left out.
  webp: (image) => image.toString('latin1', 0, 4) === 'RIFF' && image.toString('latin1', 8, 12) === 'WEBP',
};

/** The pictures of a request as a chat holds them. Only what they carry themselves: an address could lead anywhere. */
export function referenceImages(images: unknown): object[] {
  if (images === undefined) return [];
  if (!Array.isArray(images) || images.length > MOST_IMAGES) throw refusal('Attach up to three reference images.');
  // Shared by all pictures: three of 2,000,000 bytes just fit, while three of 2,050,000 fail at
  // the third.
  let bytes = 0;
  return images.map((image) => {
    const { dataUrl } = recordOf(image);
    if (typeof dataUrl !== 'string' || dataUrl.length > MOST_CHARACTERS) {
      throw refusal('Reference image is too large.');
    }
    const [, format, base64] = DATA_URL.exec(dataUrl) ?? [];
    if (!format) throw refusal('Reference images must be PNG, JPEG or WebP data, not URLs or local paths.');
    const content = Buffer.from(base64!, 'base64');
    bytes += content.length;
    // Buffer.from tolerates malformed base64, so the bytes are encoded again and must give exactly
    // the text that was sent.
    const isSound = SIGNATURES[format]!(content) && content.toString('base64') === base64;
    if (!isSound || bytes > MOST_BYTES) throw refusal('Invalid or oversized reference image.');
    return { type: 'image_url', image_url: { url: dataUrl } };
  });
}
