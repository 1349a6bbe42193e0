/** The kinds of a part that begins a picture: all at once, in more bits, in steps. */
const PICTURES = [0xc0, 0xc1, 0xc2];

/** How large a picture is, as it says itself. */
export function sizeOfJpeg(jpeg: Buffer): { width: number; height: number } | undefined {
  let part = 2;
  while (part + 9 <= jpeg.length) {
    if (PICTURES.includes(jpeg[part + 1]!)) {
      return { height: jpeg.readUInt16BE(part + 5), width: jpeg.readUInt16BE(part + 7) };
    }
    part += 2 + jpeg.readUInt16BE(part + 2);
  }
}
