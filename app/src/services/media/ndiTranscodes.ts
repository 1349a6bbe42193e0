import { availableParallelism } from 'node:os';
import { ffmpegInput } from '../../utils/ffmpegInput.ts';

/** Small enough for a page to draw with its transparency, beside everything else. */
export const ALPHA_PICTURE =
  "fps=fps=25:round=near,scale=w='min(iw,1280)':h='min(ih,720)':force_original_aspect_ratio=decrease:force_divisible_by=2:flags=fast_bilinear";

export const threads = (most: number): string => String(Math.min(most, Math.max(2, availableParallelism())));

const input = (path: string, start: number) => [
  ...['-hide_banner', '-loglevel', 'error', '-nostdin'],
  ...ffmpegInput(path, start),
];

/** Transparent VP9, as light to make and to draw as it can be. */
export const alphaCodec = (mostThreads: number): string[] => [
  ...['-map', '0:v:0', '-an', '-vf', ALPHA_PICTURE, '-c:v', 'libvpx-vp9', '-pix_fmt', 'yuva420p'],
  ...['-deadline', 'realtime', '-cpu-used', '8', '-threads', threads(mostThreads), '-row-mt', '1'],
  ...['-tile-columns', '2', '-frame-parallel', '1', '-lag-in-frames', '0', '-auto-alt-ref', '0'],
  ...['-g', '25', '-crf', '28', '-b:v', '0', '-f', 'webm'],
];

/** What ffmpeg makes of a clip for the page of an output, while it plays. */
export function buildNdiTranscodeArgs(path: string, keepsAlpha: boolean, start = 0): string[] {
  if (keepsAlpha)
    return [...input(path, start), ...alphaCodec(8), '-cluster_time_limit', '500', '-live', '1', 'pipe:1'];
  return [
    ...input(path, start),
    ...['-map', '0:v:0', '-map', '0:a:0?', '-c:v', 'libx264', '-preset', 'ultrafast', '-tune', 'zerolatency'],
    ...['-profile:v', 'baseline', '-level', '4.0', '-pix_fmt', 'yuv420p', '-crf', '23', '-g', '30'],
    ...['-c:a', 'aac', '-b:a', '128k', '-ac', '2', '-ar', '48000'],
    ...['-movflags', 'frag_keyframe+empty_moov+default_base_moof', '-frag_duration', '100000'],
    ...['-flush_packets', '1', '-f', 'mp4', 'pipe:1'],
  ];
}
