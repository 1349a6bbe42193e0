import type { ServerResponse } from 'node:http';
import { messageOf } from '../../utils/errors.ts';
import { ffmpegInput } from '../../utils/ffmpegInput.ts';
import { pipeFfmpeg, runFfmpeg } from '../../utils/runFfmpeg.ts';
import { CHANNELS, SAMPLE_RATE } from '../sound/audioBlocks.ts';

/** Where a track has nothing there is silence: the engine counts samples, and the picture doesn't wait. */
const IN_ITS_PLACE = ['-af', 'aresample=async=1:first_pts=0'];
/** A longer gap is a fault in a file's clock, and silence for it would fill the memory. */
const LONGEST_GAP = ['-dts_error_threshold', '600'];
/** From its beginning ffmpeg would count a transmission by its first sound, unless it is told of a shift. */
const FROM_FIRST_PICTURE = ['-itsoffset', '0.000001'];

/** The first sound track alone, decoded: so it begins exactly where it is asked to. */
const decoded = (path: string, start: number): string[] => [
  ...['-hide_banner', '-loglevel', 'error', '-nostdin', ...LONGEST_GAP],
  ...(start > 0 ? [] : FROM_FIRST_PICTURE),
  ...ffmpegInput(path, start),
  ...['-map', '0:a:0?', '-vn', ...IN_ITS_PLACE, '-c:a', 'pcm_f32le'],
];

/** In a container that tells its rate and its channels. */
export const buildNdiAudioTranscodeArgs = (path: string, { start = 0 } = {}): string[] => [
  ...decoded(path, start),
  ...['-f', 'matroska', '-cluster_time_limit', '20', '-flush_packets', '1', 'pipe:1'],
];

/** As the engine mixes it, and nothing but samples. */
export const buildDecodedSoundArgs = (path: string, start: number): string[] => [
  ...decoded(path, start),
  ...['-ac', String(CHANNELS), '-ar', String(SAMPLE_RATE), '-f', 'f32le', 'pipe:1'],
];

/** Sends a file's sound to another desktop, for as long as that listens. */
export async function streamNdiAudio(
  response: ServerResponse,
  path: string,
  label: string,
  options: { start?: number } = {},
): Promise<void> {
  const run = runFfmpeg(buildNdiAudioTranscodeArgs(path, options), { purpose: `${label} audio stream` });
  const { code, stopped, failure, words } = await pipeFfmpeg(run, response);
  if (failure) console.error(`[${label}] NDI audio stream failed to start:`, messageOf(failure));
  else if (code && !stopped) console.warn(`[${label}] NDI audio stream transcoder exited:`, code, words.slice(0, 1000));
}
