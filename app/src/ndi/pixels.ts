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
      ((alpha << 24) |
        (STRAIGHT[row | ((pixel >>> 16) & 255)]! << 16) |
        (STRAIGHT[row | ((pixel >>> 8) & 255)]! << 8) |
        STRAIGHT[row | (pixel & 255)]!) >>>
      0;
  }
  return bitmap;
}

/** One 32-bit word a pixel: four times fewer steps than bytes. Only aligned memory can be seen that way. */
export function wordsOf(bytes: Uint8Array): Uint32Array {
  const count = bytes.byteLength >>> 2;
  if (bytes.byteOffset % 4 !== 0) throw new RangeError('Pixels must begin at a multiple of four bytes');
  return new Uint32Array(bytes.buffer, bytes.byteOffset, count);
}
