import { availableParallelism } from 'node:os';
import { ffmpegInput } from '../../utils/ffmpegInput.ts';

const within = (width: number, height: number) =>
  `scale=w='min(iw,${width})':h='min(ih,${height})':force_original_aspect_ratio=decrease:force_divisible_by=2`;

/** Small enough for a page to draw with its transparency, beside everything else. */
const ALPHA_PICTURE = `fps=fps=25:round=near,${within(1280, 720)}:flags=fast_bilinear`;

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
/** Slow motion has more pictures than any output shows. */
const AT_MOST_60 = "fps='if(between(source_fps,1,60),source_fps,60)'";
/** What moves on tapes would have teeth. */
const WHOLE_PICTURES = 'yadif=deint=interlaced';
const FULL_HD = [AT_MOST_60, WHOLE_PICTURES, within(1920, 1080)].join(',');

/**
 * Phones film for bright screens (HLG): on any other, white would be a dark grey. This sets it to nearly full, and what is
 * brighter above that; the colours go along.
 */
const LIGHT = 'if(lt(ld(0),0.5),ld(0)*ld(0)/3,(exp((ld(0)-0.55991)/0.178833)+0.284669)/12)';
const SHOWN = 'if(gt(ld(1),0.8),1-0.2*exp(4-5*ld(1)),ld(1))';
const HLG_AS_USUAL = [
  `lutyuv=y='st(0,max(val-16,0)/219);st(1,sqrt(${LIGHT}/0.265));16+219*${SHOWN}'`,
  `u='128+(val-128)*1.12':v='128+(val-128)*1.12'`,
].join(':');
const FROM_HLG = `${FULL_HD},format=yuv420p,${HLG_AS_USUAL},setparams=color_trc=bt709`;

const film = (filter: string) => [
  ...['-map', '0:v:0', '-vf', filter],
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

const makes = (filter: string) => ({
  h264: [...film(filter), ...SOUND, ...GROWING],
  silent: [...film(filter), ...GROWING],
  sound: AAC,
  transparent: TRANSPARENT,
  png: PNG,
});
type Made = keyof ReturnType<typeof makes>;

/** Nothing tells where in these a whole picture is, from which the others can be made: reading begins earlier. */
const WITHOUT_INDEX = /\.(m?ts|m2ts|mpe?g|m2v|vob)$/i;
const EARLIER_SECONDS = 10;

/** What ffmpeg makes of a file for the page of an output, while it plays. */
export function buildNdiTranscodeArgs(path: string, form: Made, start = 0, isHlg = false): string[] {
  const isFilm = form === 'h264' || form === 'silent';
  const earlier = isFilm && WITHOUT_INDEX.test(path) ? Math.min(start, EARLIER_SECONDS) : 0;
  const made = makes(isHlg ? FROM_HLG : FULL_HD)[form];
  return [...input(path, start - earlier), ...(earlier ? ['-ss', String(earlier)] : []), ...made, 'pipe:1'];
}
