/*
 * Has ffmpeg turn media files into small previews, collected from its standard output in memory: a
 * JPEG picture, or the peaks of the first sound track. Both functions give `undefined` when ffmpeg
 * put out nothing.
 */
import { gzipSync } from 'node:zlib';
import { collectFfmpeg } from '../../../app/src/utils/runFfmpeg.ts';

const LIMITS = { purpose: 'stand-in', deadlineMs: 30_000, mostBytes: 64 * 1024 * 1024 };
const RATE = 8000;
const PEAKS_PER_SECOND = 100;
const SAMPLES = RATE / PEAKS_PER_SECOND;

/** One picture of a video or still, or nothing. */
export async function drawPoster(path: string, second: number): Promise<Buffer | undefined> {
  const drawn = ['-frames:v', '1', '-vf', 'scale=480:-2', '-f', 'image2pipe', '-c:v', 'mjpeg', 'pipe:1'];
  const { bytes } = await collectFfmpeg(['-v', 'error', '-ss', String(second), '-i', path, ...drawn], LIMITS);
  return bytes.length > 0 ? bytes : undefined;
}

/** The lowest and the highest sample of every hundredth of a second, packed. */
export async function drawWaveform(path: string) {
  const heard = ['-map', '0:a:0', '-ac', '1', '-ar', String(RATE), '-f', 's16le', 'pipe:1'];
  const { bytes } = await collectFfmpeg(['-v', 'error', '-i', path, ...heard], LIMITS);
  if (bytes.length === 0) return undefined;
  const samples = new Int16Array(bytes.buffer, bytes.byteOffset, bytes.length >> 1);
  // Each piece takes 4 bytes, two for its minimum and two for its maximum. One second has 8000
  // samples in pieces of 80, so it makes 100 pairs or 400 bytes. Rounding up keeps a shorter last
  // piece.
  const peaks = Buffer.alloc(Math.ceil(samples.length / SAMPLES) * 4);
  for (let at = 0; at < samples.length; at += SAMPLES) {
    const piece = samples.subarray(at, at + SAMPLES);
    peaks.writeInt16LE(Math.min(...piece), (at / SAMPLES) * 4);
    peaks.writeInt16LE(Math.max(...piece), (at / SAMPLES) * 4 + 2);
  }
  return { peaks: gzipSync(peaks), audio: { channels: 1, peaksPerSecond: PEAKS_PER_SECOND } };
}
