import { ffmpegExecutable } from '../../utils/ffmpegExecutable.ts';
import { ffmpegInput } from '../../utils/ffmpegInput.ts';
import { type FfmpegOptions, runFfmpeg } from '../../utils/runFfmpeg.ts';
import { inferMediaType } from './mediaPaths.ts';
import type { MediaFile } from './sources/MediaSource.ts';

const WORDS = 1024 * 1024;

/** What a file holds, by the names that ffmpeg has for it. */
export interface Contents {
  /** Null when it tells no length. */
  seconds: number | null;
  /** Empty: it is no media, or damaged. */
  container: string;
  /** How its first pictures and its first sound are coded: "none" when nobody knows how, null when it has none. */
  picture: string | null;
  sound: string | null;
  /** Its pictures are made for bright screens, as phones film them. */
  isHlg: boolean;
  /** Every second line of a picture is of another moment, as on tapes. */
  isInterlaced: boolean;
}

/** One version of a file. */
export type Version = Pick<MediaFile, 'path' | 'size' | 'changedAt' | 'input'> & Partial<Pick<MediaFile, 'read'>>;

type Limits = Pick<FfmpegOptions, 'yields' | 'deadlineMs'>;

/** Looks into a file; null when that tells nothing of it. */
export const readContents = async (file: Version, limits: Limits): Promise<Contents | null> =>
  (await stillIn(file)) ?? readByFfmpeg(file, limits);

/** How the stills begin that browsers read: they go by this, too, and not by the name. */
const STILLS: [codec: string, beginning: RegExp][] = [
  ['png', /^\x89PNG/],
  ['mjpeg', /^\xff\xd8\xff/],
  ['gif', /^GIF8/],
  ['bmp', /^BM/],
  ['webp', /^RIFF.{4}WEBP/s],
];

async function stillIn({ path, read }: Version): Promise<Contents | null> {
  if (!read || inferMediaType(path) !== 'image') return null;
  const bytes = await read({ start: 0, end: 11 })
    .toArray()
    .catch(() => []);
  const beginning = Buffer.concat(bytes).toString('latin1');
  const [codec] = STILLS.find(([, expected]) => expected.test(beginning)) ?? [];
  return codec
    ? { seconds: null, container: codec, picture: codec, sound: null, isHlg: false, isInterlaced: false }
    : null;
}

async function readByFfmpeg({ input }: Version, limits: Limits): Promise<Contents | null> {
  if (!ffmpegExecutable) return null;
  const words = await wordsOn(input, limits);
  const contents = words === null ? null : contentsIn(words);
  if (!contents || !GUESSED.test(words!)) return contents;
  return { ...contents, seconds: (await countedIn(input, limits)) ?? contents.seconds };
}

/** What ffmpeg says of a file, with nothing to do or with that; null when it came to no end. */
async function wordsOn(input: string, limits: Limits, work: string[] = []): Promise<string | null> {
  const args = ['-hide_banner', '-nostdin', ...ffmpegInput(input), ...work];
  const { output, ended } = runFfmpeg(args, { ...limits, purpose: 'look into a file', mostWords: WORDS });
  output.resume();
  const { code, stopped, failure, words } = await ended;
  return stopped || failure || (work.length > 0 && code !== 0) ? null : words;
}

/** Some sounds don't tell their length: then it is the size by how dense the beginning is, which can be many times too much. */
const GUESSED = /Estimating duration from bitrate/;
const COUNTING_MS = 4000;

/** Reads all of a file: an hour of sound takes a quarter of a second here. */
async function countedIn(input: string, limits: Limits): Promise<number | null> {
  const work = ['-map', '0:a:0', '-c', 'copy', '-f', 'null', '-'];
  const words = await wordsOn(input, { ...limits, deadlineMs: COUNTING_MS }, work);
  return secondsIn([...(words ?? '').matchAll(/ time=(\S+)/g)].at(-1)?.[1]);
}

function secondsIn(time = ''): number | null {
  const [hours = 0, minutes = 0, seconds = 0] = time.split(':').map(Number);
  return hours * 3600 + minutes * 60 + seconds || null;
}

/** The file itself is at fault, and not the road to it. */
const NO_MEDIA = /Invalid data found when processing input|Failed to read frame size/;
const BAD_ROAD = /^\[(?:http|tcp) @|Input\/output error|^Error number/m;

/** Not one of its first pictures could be made. Of moving WebP ffmpeg never makes any, and a transmission may begin between. */
const NO_PICTURE = /^ *Stream #0:.*?: Video: (?!webp|none)\w+(?: \([^)]*\))*, none\b/m;
const TRANSMISSION = /^Input #0, mpeg/m;

/** Null: it says nothing of the file. A picture on the cover of a sound isn't one of its pictures. */
function contentsIn(words: string): Contents | null {
  const isDamaged = NO_PICTURE.test(words) && !TRANSMISSION.test(words);
  const [, container = ''] = (!isDamaged && /^Input #0, (\S+), from /m.exec(words)) || [];
  if (!container && (!(isDamaged || NO_MEDIA.test(words)) || BAD_ROAD.test(words))) return null;
  const codecOf = (kind: string) =>
    new RegExp(`^ *Stream #0:.*?: ${kind}: (\\w+)(?!.*\\(attached pic\\))`, 'm').exec(words)?.[1] ?? null;
  return {
    seconds: secondsIn(/^ {2}Duration: ([\d:.]+)/m.exec(words)?.[1]),
    container,
    picture: codecOf('Video'),
    sound: codecOf('Audio'),
    isHlg: /^ *Stream #0:.*?: Video: .*arib-std-b67/m.test(words),
    isInterlaced: /^ *Stream #0:.*?: Video: .*\b(?:top|bottom) (?:coded )?first\b/m.test(words),
  };
}
