import type { RecordBounds } from '../../../../shared/recordLibrary.ts';
import { ffmpegExecutable } from '../../../utils/ffmpegExecutable.ts';
import { ffmpegInput } from '../../../utils/ffmpegInput.ts';
import { collectFfmpeg } from '../../../utils/runFfmpeg.ts';
import type { PictureWish } from '../sources/MediaSource.ts';

const LIMITS = { purpose: 'media thumbnail', deadlineMs: 10_000, mostBytes: 3 * 1024 * 1024 };
/** A file without a picture at that place still makes a few bytes. */
const LEAST_BYTES = 256;

export interface FrameWish extends PictureWish {
  /** Seconds into the clip; without it a moment after its start, where few are black. */
  time?: number | undefined;
}

/** One picture of a video or still as JPEG, or null when there is none. */
export async function readFfmpegFrameThumbnail(
  source: string,
  { width, quality, time }: FrameWish,
  { start, end }: RecordBounds = { start: 0, end: null },
): Promise<Buffer | null> {
  if (!ffmpegExecutable) return null;
  const scale = Math.min(31, Math.max(2, Math.round(31 - ((quality - 40) / 60) * 29)));
  const latest = time === undefined && end !== null ? (end - start) / 2 : Number.POSITIVE_INFINITY;
  const times = time === undefined ? [1, 0.2, 0] : [time, Math.max(0, time - 0.25), 0];
  for (const at of new Set(times.map((second) => start + Math.min(second, latest)))) {
    const args = [
      ...['-hide_banner', '-loglevel', 'error', '-nostdin', ...ffmpegInput(source, at)],
      ...['-frames:v', '1', '-an', '-vf', `scale=w='min(${width},iw)':h=-2`],
      ...['-f', 'image2pipe', '-vcodec', 'mjpeg', '-q:v', String(scale), 'pipe:1'],
    ];
    const { bytes, end } = await collectFfmpeg(args, LIMITS);
    if (end.stopped) {
      console.warn('[Media preview] Thumbnail timed out');
      return null;
    }
    if (end.code === 0 && bytes.length > LEAST_BYTES) return bytes;
  }
  return null;
}
