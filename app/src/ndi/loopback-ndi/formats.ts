import { FOURCC_BGRA } from '../frames.ts';
import { wordsOf } from '../pixels.ts';

// Names before the dash are for pictures without transparency; ours always have it, so the second counts.
export const COLOR_FORMAT_BGRX_BGRA = 0;
export const COLOR_FORMAT_UYVY_BGRA = 1;
export const COLOR_FORMAT_RGBX_RGBA = 2;
export const COLOR_FORMAT_UYVY_RGBA = 3;
export const COLOR_FORMAT_FASTEST = 4;

export const BANDWIDTH_METADATA_ONLY = 0;
export const BANDWIDTH_AUDIO_ONLY = 1;
export const BANDWIDTH_LOWEST = 2;
export const BANDWIDTH_HIGHEST = 3;

export const AUDIO_FORMAT_FLOAT_32_SEPARATE = 0;
export const AUDIO_FORMAT_FLOAT_32_INTERLEAVED = 1;

const fourCC = (name: string) => Buffer.from(name, 'latin1').readUInt32LE();
const FOURCC_RGBA = fourCC('RGBA');
const FOURCC_UYVY = fourCC('UYVY');

export interface Picture {
  fourCC: number;
  lineStrideBytes: number;
  data: Buffer;
}

/** The picture as a receiver asked for it. Takes tight BGRA rows with straight alpha, which it may change. */
export function pictureAs(colorFormat: number, bgra: Buffer, width: number): Picture {
  if (colorFormat === COLOR_FORMAT_FASTEST) {
    return { fourCC: FOURCC_UYVY, lineStrideBytes: width * 2, data: uyvyOverBlack(bgra) };
  }
  if (colorFormat === COLOR_FORMAT_RGBX_RGBA || colorFormat === COLOR_FORMAT_UYVY_RGBA) {
    return { fourCC: FOURCC_RGBA, lineStrideBytes: width * 4, data: swapRedAndBlue(bgra) };
  }
  return { fourCC: FOURCC_BGRA, lineStrideBytes: width * 4, data: bgra };
}

function swapRedAndBlue(pixels: Buffer): Buffer {
  const words = wordsOf(pixels);
  for (let index = 0; index < words.length; index += 1) {
    const pixel = words[index]!;
    words[index] = ((pixel & 0xff00ff00) | ((pixel & 0xff) << 16) | ((pixel >>> 16) & 0xff)) >>> 0;
  }
  return pixels;
}

/** 4:2:2 in the colours of HD television (BT.709), 8 bits, two pixels in four bytes. It has no alpha: black shows through. */
function uyvyOverBlack(bgra: Buffer): Buffer {
  const pixels = wordsOf(bgra);
  const pairs = pixels.length >>> 1;
  const data = Buffer.allocUnsafeSlow(pairs * 4);
  const out = wordsOf(data);
  for (let pair = 0; pair < pairs; pair += 1) {
    const first = pixels[pair * 2]!;
    const second = pixels[pair * 2 + 1]!;
    if (first >>> 24 === 0 && second >>> 24 === 0) {
      out[pair] = BLACK;
      continue;
    }
    const a = first >>> 24;
    const b = second >>> 24;
    const r1 = ((first >>> 16) & 255) * a;
    const g1 = ((first >>> 8) & 255) * a;
    const b1 = (first & 255) * a;
    const r2 = ((second >>> 16) & 255) * b;
    const g2 = ((second >>> 8) & 255) * b;
    const b2 = (second & 255) * b;
    const y1 = 16.5 + (0.1826 * r1 + 0.6142 * g1 + 0.062 * b1) / 255;
    const y2 = 16.5 + (0.1826 * r2 + 0.6142 * g2 + 0.062 * b2) / 255;
    const [r, g, bl] = [r1 + r2, g1 + g2, b1 + b2];
    const u = 128.5 + (-0.1006 * r - 0.3386 * g + 0.4392 * bl) / 510;
    const v = 128.5 + (0.4392 * r - 0.3989 * g - 0.0403 * bl) / 510;
    out[pair] = (u | (y1 << 8) | (v << 16) | (y2 << 24)) >>> 0;
  }
  return data;
}
const BLACK = (128 | (16 << 8) | (128 << 16) | (16 << 24)) >>> 0;
