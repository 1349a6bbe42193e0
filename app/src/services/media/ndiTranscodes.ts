import { availableParallelism } from 'node:os';
import { ffmpegInput } from '../../utils/ffmpegInput.ts';

const within = (width: number, height: number) =>
  `scale=w='min(iw,${width})':h='min(ih,${height})':force_original_aspect_ratio=decrease:force_divisible_by=2`;

/** Small enough for a page to draw with its transparency, beside everything else. */
export const ALPHA_PICTURE = `fps=fps=25:round=near,${within(1280, 720)}:flags=fast_bilinear`;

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

const FRAGMENTS = ['-movflags', 'frag_keyframe+empty_moov+default_base_moof'];
/** AAC begins one frame before its sound. Before the clip it would put the picture off, and the engine's sound comes first. */
const AFTER_FIRST_FRAME = ['-af', 'asetpts=PTS+1024/SR/TB'];
const PICTURE = [
  ...['-map', '0:v:0', '-vf', within(1920, 1080)],
  ...['-c:v', 'libx264', '-preset', 'ultrafast', '-tune', 'zerolatency'],
  ...['-profile:v', 'baseline', '-level', '4.0', '-pix_fmt', 'yuv420p', '-crf', '23', '-g', '30'],
];
const SOUND = ['-map', '0:a:0?', '-c:a', 'aac', '-b:a', '128k', '-ac', '2', '-ar', '48000', ...AFTER_FIRST_FRAME];
const GROWING = [...FRAGMENTS, '-frag_duration', '100000', '-flush_packets', '1', '-f', 'mp4'];
const AAC = [
  ...['-map', '0:a:0', '-vn', '-c:a', 'aac', '-b:a', '128k'],
  ...[...FRAGMENTS, '-frag_duration', '1000000', '-f', 'mp4'],
];
const TRANSPARENT = [...alphaCodec(8), '-cluster_time_limit', '500', '-live', '1'];
const PNG = ['-map', '0:v:0', '-frames:v', '1', '-c:v', 'png', '-compression_level', '1', '-f', 'image2pipe'];

const MADE = {
  h264: [...PICTURE, ...SOUND, ...GROWING],
  silent: [...PICTURE, ...GROWING],
  sound: AAC,
  transparent: TRANSPARENT,
  png: PNG,
};

/** Nothing tells where in these a whole picture is, from which the others can be made: reading begins earlier. */
const WITHOUT_INDEX = /\.(m?ts|m2ts|mpe?g|m2v|vob)$/i;
const EARLIER_SECONDS = 10;

/** What ffmpeg makes of a file for the page of an output, while it plays. */
export function buildNdiTranscodeArgs(path: string, form: keyof typeof MADE, start = 0): string[] {
  const isFilm = form === 'h264' || form === 'silent';
  const earlier = isFilm && WITHOUT_INDEX.test(path) ? Math.min(start, EARLIER_SECONDS) : 0;
  return [...input(path, start - earlier), ...(earlier ? ['-ss', String(earlier)] : []), ...MADE[form], 'pipe:1'];
}
