/** What a colour is without its alpha, by alpha × 256 + colour. */
const STRAIGHT = new Uint8Array(256 * 256);
for (let alpha = 1; alpha < 255; alpha += 1) {
  for (let colour = 0; colour < 256; colour += 1) {
    STRAIGHT[alpha * 256 + colour] = Math.min(255, Math.floor((colour * 255) / alpha + 0.5));
  }
}

/** Turns premultiplied BGRA into straight alpha, in place. */
export function unpremultiplyBgra<T extends Uint8Array>(bitmap: T): T {
  const words = wordsOf(bitmap);
  for (let index = 0; index < words.length; index += 1) {
    const pixel = words[index]!;
    const alpha = pixel >>> 24;
    if (alpha === 0 || alpha === 255) continue;
    const row = alpha << 8;
    words[index] =
      (alpha << 24) |
      (STRAIGHT[row | ((pixel >>> 16) & 255)]! << 16) |
      (STRAIGHT[row | ((pixel >>> 8) & 255)]! << 8) |
      STRAIGHT[row | (pixel & 255)]!;
  }
  return bitmap;
}

/**
 * One 32-bit word a pixel: four times fewer steps than bytes. Signed, since the engine counts those faster. Only
 * aligned memory can be seen that way.
 */
export function wordsOf(bytes: Uint8Array): Int32Array {
  const count = bytes.byteLength >>> 2;
  if (bytes.byteOffset % 4 !== 0) throw new RangeError('Pixels must begin at a multiple of four bytes');
  return new Int32Array(bytes.buffer, bytes.byteOffset, count);
}

interface Size {
  width: number;
  height: number;
}

/** Another size of a picture with premultiplied colour: every new pixel is the mean of four under it. */
export function scaleBgra(bgra: Buffer, from: Size, to: Size): Buffer {
  if (bgra.length !== from.width * from.height * 4) throw new RangeError('A bitmap must hold all its pixels');
  const source = wordsOf(bgra);
  const scaled = Buffer.allocUnsafeSlow(to.width * to.height * 4);
  const target = wordsOf(scaled);
  const columns = Uint32Array.from({ length: to.width * 2 }, (_, half) => ((half + 0.5) * from.width) / to.width / 2);
  for (let y = 0; y < to.height; y += 1) {
    const upper = Math.floor(((y + 0.25) * from.height) / to.height) * from.width;
    const lower = Math.floor(((y + 0.75) * from.height) / to.height) * from.width;
    for (let x = 0; x < to.width; x += 1) {
      const left = columns[x * 2]!;
      const right = columns[x * 2 + 1]!;
      const a = source[upper + left]!;
      const b = source[upper + right]!;
      const c = source[lower + left]!;
      const d = source[lower + right]!;
      // blue and red, then green and alpha, two at a time with room between them for the sum
      const blueRed = (a & EVEN) + (b & EVEN) + (c & EVEN) + (d & EVEN);
      const greenAlpha = ((a >>> 8) & EVEN) + ((b >>> 8) & EVEN) + ((c >>> 8) & EVEN) + ((d >>> 8) & EVEN);
      target[y * to.width + x] = ((blueRed >>> 2) & EVEN) | (((greenAlpha >>> 2) & EVEN) << 8);
    }
  }
  return scaled;
}
const EVEN = 0x00ff00ff;
