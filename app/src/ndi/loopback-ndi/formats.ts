import { FOURCC_BGRA } from '../frames.ts';
import { wordsOf } from '../pictures/pixels.ts';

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
    words[index] = (pixel & 0xff00ff00) | ((pixel & 0xff) << 16) | ((pixel >>> 16) & 0xff);
  }
  return pixels;
}

/**
 * 4:2:2 in the colours of HD television (BT.709), 8 bits, two pixels in four bytes. It has no alpha: black shows
 * through. Graphics are mostly flat, so a pair like the one before it is not worked out again.
 */
function uyvyOverBlack(bgra: Buffer): Buffer {
  const pixels = wordsOf(bgra);
  const pairs = pixels.length >>> 1;
  const data = Buffer.allocUnsafeSlow(pairs * 4);
  const out = wordsOf(data);
  let [first, second, uyvy] = [0, 0, pairOf(0, 0)];
  for (let pair = 0; pair < pairs; pair += 1) {
    const left = pixels[pair * 2]!;
    const right = pixels[pair * 2 + 1]!;
    if (left !== first || right !== second) {
      first = left;
      second = right;
      uyvy = pairOf(left, right);
    }
    out[pair] = uyvy;
  }
  return data;
}

/** In 1/256 steps, so that whole numbers do. This runs for every pair that changes: it makes no objects. */
function pairOf(left: number, right: number): number {
  const a = overBlack(left);
  const b = overBlack(right);
  const y1 = (47 * ((a >>> 16) & 255) + 157 * ((a >>> 8) & 255) + 16 * (a & 255) + 4224) >> 8;
  const y2 = (47 * ((b >>> 16) & 255) + 157 * ((b >>> 8) & 255) + 16 * (b & 255) + 4224) >> 8;
  const red = ((a >>> 16) & 255) + ((b >>> 16) & 255);
  const green = ((a >>> 8) & 255) + ((b >>> 8) & 255);
  const blue = (a & 255) + (b & 255);
  const u = (-26 * red - 86 * green + 112 * blue + 65_792) >> 9;
  const v = (112 * red - 102 * green - 10 * blue + 65_792) >> 9;
  return u | (y1 << 8) | (v << 16) | (y2 << 24);
}

function overBlack(pixel: number): number {
  const alpha = pixel >>> 24;
  if (alpha === 255) return pixel;
  const red = (((pixel >>> 16) & 255) * alpha * 257 + 32_896) >>> 16;
  const green = (((pixel >>> 8) & 255) * alpha * 257 + 32_896) >>> 16;
  const blue = ((pixel & 255) * alpha * 257 + 32_896) >>> 16;
  return (red << 16) | (green << 8) | blue;
}
