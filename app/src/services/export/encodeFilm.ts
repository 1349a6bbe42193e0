import { join } from 'node:path';
import { messageOf } from '../../utils/errors.ts';
import { runFfmpeg } from '../../utils/runFfmpeg.ts';
import { cancelled } from './cancelled.ts';
import { FRAMES } from './filmFile.ts';
import { markProRes4444AsAppleCompatible } from './proRes/markProRes4444AsAppleCompatible.ts';

export interface Film {
  /** The folder with the pictures. */
  frames: string;
  /** The file to write. */
  output: string;
  fps: number;
  width: number;
  height: number;
}

/** What players take large pictures for. ffmpeg by itself writes the colours of small ones, and tells of none. */
const IN_COLOURS = 'scale=out_color_matrix=bt709';
const TOLD = 'setparams=color_primaries=bt709:color_trc=bt709:colorspace=bt709';

const scaled = ({ width, height }: Film) => `scale=${width}:${height}:flags=lanczos+accurate_rnd`;

/** A ProRes 4444 film with its transparency, as Apple's players want it. */
export async function encodeProRes(film: Film, signal: AbortSignal): Promise<void> {
  // What is transparent has no colour, and must give none to the edges beside it.
  const clean = ['format=gbrap16le', 'premultiply=inplace=1', scaled(film), 'unpremultiply=inplace=1'];
  const filters = [...clean, IN_COLOURS, 'format=yuva444p10le', TOLD];
  const codec = ['-c:v', 'prores_ks', '-profile:v', '4', '-pix_fmt', 'yuva444p10le'];
  await encode(film, filters, [...codec, '-vendor', 'apl0', '-bits_per_mb', '8000'], signal);
  try {
    markProRes4444AsAppleCompatible(film.output);
  } catch (error) {
    throw new Error(`Could not finalize Apple-compatible ProRes 4444 alpha: ${messageOf(error)}`);
  }
}

/** An H.264 film, for what fills the whole picture. */
export function encodeH264(film: Film, signal: AbortSignal): Promise<void> {
  const codec = ['-c:v', 'libx264', '-preset', 'medium', '-crf', '16', '-r', String(film.fps)];
  return encode(
    film,
    [`${scaled(film)}:out_color_matrix=bt709`, 'format=yuv420p', TOLD],
    [...codec, '-movflags', '+faststart'],
    signal,
  );
}

async function encode(film: Film, filters: string[], codec: string[], signal: AbortSignal): Promise<void> {
  const input = ['-y', '-framerate', String(film.fps), '-i', join(film.frames, FRAMES)];
  const args = ['-hide_banner', '-loglevel', 'error', ...input, '-vf', filters.join(), ...codec, film.output];
  console.log('[Recorder] ffmpeg', args.join(' '));
  if (signal.aborted) throw cancelled();
  const run = runFfmpeg(args, { purpose: 'an export' });
  signal.addEventListener('abort', run.stop, { once: true });
  const { code, words, failure } = await run.ended;
  if (signal.aborted) throw cancelled();
  if (failure) throw failure;
  if (code !== 0) throw new Error(`FFmpeg encoding failed: ${words.trim() || 'it was ended'}`);
}
