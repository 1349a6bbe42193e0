import { readdir, stat, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { messageOf } from '../../utils/errors.ts';
import { runFfmpeg } from '../../utils/runFfmpeg.ts';
import { cancelled } from './cancelled.ts';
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
  const codec = ['-c:v', 'libx264', '-preset', 'medium', '-crf', '16'];
  return encode(
    film,
    [`${scaled(film)}:out_color_matrix=bt709`, 'format=yuv420p', TOLD],
    [...codec, '-movflags', '+faststart'],
    signal,
  );
}

/** ffmpeg goes by what a file has in it: a playlist under a picture's name would show other films of this computer. */
const ONLY_PICTURES = ['-format_whitelist', 'concat,png_pipe,image2'];

async function encode(film: Film, filters: string[], codec: string[], signal: AbortSignal): Promise<void> {
  const { fps, output } = film;
  const input = ['-y', ...ONLY_PICTURES, '-f', 'concat', '-i', await listPictures(film.frames)];
  const timed = [...filters, `fps=${LIST_FPS}`, `settb=1/${fps}`, 'setpts=N'].join();
  const args = [
    '-hide_banner',
    '-loglevel',
    'error',
    '-xerror',
    ...input,
    '-vf',
    timed,
    ...codec,
    '-r',
    String(fps),
    output,
  ];
  console.log('[Recorder] ffmpeg', args.join(' '));
  if (signal.aborted) throw cancelled();
  const run = runFfmpeg(args, { purpose: 'an export' });
  signal.addEventListener('abort', run.stop, { once: true });
  const { code, words, failure } = await run.ended;
  if (signal.aborted) throw cancelled();
  if (failure) throw failure;
  if (code !== 0 && /No space left/.test(words)) throw new Error('The disk is full: the film finds no room');
  if (code !== 0) throw new Error(`FFmpeg encoding failed: ${words.trim() || 'it was ended'}`);
}

/** Lists of pictures keep the times of this rate, whatever the film's is. */
const LIST_FPS = 25;

/** A picture that stands for many moments is one file of many names: ffmpeg reads and scales it once. */
async function listPictures(folder: string): Promise<string> {
  const names = (await readdir(folder)).filter((name) => name.startsWith('frame_')).sort();
  const files = await Promise.all(names.map((name) => stat(join(folder, name))));
  const changes = names.flatMap((_, i) => (i === 0 || files[i]!.ino !== files[i - 1]!.ino ? i : []));
  const last = names.length - 1;
  if (last > changes.at(-1)!) changes.push(last); // the list ends with the beginning of its last picture
  const lines = changes.map((at, i) => `file ${names[at]}\nduration ${((changes[i + 1] ?? at + 1) - at) / LIST_FPS}`);
  const list = join(folder, 'pictures.txt');
  await writeFile(list, `ffconcat version 1.0\n${lines.join('\n')}\n`);
  return list;
}
