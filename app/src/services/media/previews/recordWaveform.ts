/*
 * Turns gzipped peaks into an SVG: it unpacks them, picks the frames of the wished stretch, takes
 * the loudest value for each column and scales all by the highest. Damaged data or a stretch
 * without frames throws.
 */
import { gunzipSync } from 'node:zlib';
import type { WaveformWish } from './waveforms.ts';

const MAX_DECODED_BYTES = 32 * 1024 * 1024;
/** Two amplitudes for each channel. */
const CHANNEL_BYTES = 4;
const HEIGHT_USED = 0.9;

export interface PackedPeaks {
  packed: Uint8Array;
  channels: number;
  peaksPerSecond: number;
}

/** Draws the peaks that a record library keeps of a sound: one line for each column, the loudest nearly as high as the picture. */
export function renderRecordWaveform({ packed, channels, peaksPerSecond }: PackedPeaks, wish: WaveformWish): string {
  const bytes = gunzipSync(packed, { maxOutputLength: MAX_DECODED_BYTES });
  const frameBytes = channels * CHANNEL_BYTES;
  if (bytes.length === 0 || bytes.length % frameBytes > 0) {
    throw new Error('Record library returned invalid waveform data');
  }
  const { width, height, start, duration } = wish;
  const frames = bytes.length / frameBytes;
  // At 10 peaks a second, a start of 2 and a duration of 3 give frames 20 up to, not including,
  // 50.
  const first = Math.min(frames, Math.floor(start * peaksPerSecond));
  const end = duration > 0 ? Math.min(frames, Math.ceil((start + duration) * peaksPerSecond)) : frames;
  if (end <= first) throw new Error('Waveform starts after the end of the media asset');
  const peaks = Array.from({ length: width }, (_, column) => {
    const from = first + Math.floor(((end - first) * column) / width);
    // At least one frame for each column: 10 frames over 240 columns repeat each one 24 times.
    const to = Math.min(end, Math.max(from + 1, first + Math.floor(((end - first) * (column + 1)) / width)));
    return loudest(bytes, from * frameBytes, to * frameBytes);
  });
  const middle = height / 2;
  // With a height of 48, the loudest line goes from 2.4 to 45.6. For silence, 1 avoids dividing by
  // zero and leaves points on the middle.
  const scale = (middle * HEIGHT_USED) / (Math.max(...peaks) || 1);
  const lines = peaks.map((peak, column) => {
    const [top, bottom] = [middle - peak * scale, middle + peak * scale];
    return `M${column} ${top.toFixed(1)} L${column} ${bottom.toFixed(1)}`;
  });
  // `isPreview` accepts an SVG in exactly this form, so a change here needs one there.
  const path = `<path fill="none" stroke="#8ec5ff" d="${lines.join(' ')}"/>`;
  return `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${width} ${height}">${path}</svg>`;
}

function loudest(bytes: Buffer, from: number, to: number): number {
  let peak = 0;
  for (let at = from; at < to; at += 2) peak = Math.max(peak, Math.abs(bytes.readInt16LE(at)));
  return peak;
}
