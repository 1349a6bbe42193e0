/*
 * Draws a waveform with two runs of ffmpeg: the first measures the loudest point, the second
 * raises or lowers the sound by what is missing and draws it. Both take the same stretch and mix
 * to mono in the same way, or the measured peak wouldn't fit the picture.
 */
import { refusal } from '../../../utils/errors.ts';
import { ffmpegExecutable } from '../../../utils/ffmpegExecutable.ts';
import { ffmpegInput } from '../../../utils/ffmpegInput.ts';
import { collectFfmpeg } from '../../../utils/runFfmpeg.ts';

const LIMITS = { purpose: 'waveform', deadlineMs: 30_000, mostBytes: 8 * 1024 * 1024 };
/**
 * About -0.175 dB, just below full scale.
 */
const TARGET_PEAK_DB = 20 * Math.log10(0.98);
const LEAST_BYTES = 64;

export interface WaveformWish {
  width: number;
  height: number;
  /** Seconds; a duration of 0 goes to the end. */
  start: number;
  duration: number;
}

const inputOf = (source: string, { start, duration }: WaveformWish) => [
  ...ffmpegInput(source, start),
  ...(duration > 0 ? ['-t', String(duration)] : []),
];

/** A sound drawn as PNG; quiet ones fill the picture as well. */
export async function readFfmpegWaveform(source: string, wish: WaveformWish): Promise<Buffer> {
  if (!ffmpegExecutable) throw refusal('FFmpeg is required for waveform analysis', 503);
  const peak = await readFfmpegPeakDb(source, wish);
  // A peak of -20 dB gets 19.825 dB more. One of -91 dB would need about 90.8 and gets 60, so near
  // silence stays low. Without a measured peak the sound is drawn as it is.
  const gain = peak === null ? 0 : Math.min(60, Math.max(-12, TARGET_PEAK_DB - peak));
  const drawn = `showwavespic=s=${wish.width}x${wish.height}:colors=0x8ec5ff:scale=lin:filter=peak`;
  const filter = `[0:a:0]aformat=channel_layouts=mono,volume=${gain.toFixed(3)}dB,${drawn}[waveform]`;
  const args = [
    ...['-hide_banner', '-loglevel', 'error', '-nostdin', ...inputOf(source, wish), '-filter_complex', filter],
    ...['-map', '[waveform]', '-frames:v', '1', '-f', 'image2pipe', '-vcodec', 'png', 'pipe:1'],
  ];
  const { bytes, end } = await collectFfmpeg(args, LIMITS);
  if (end.code === 0 && bytes.length >= LEAST_BYTES) return bytes;
  // An empty message falls back to the general one.
  throw refusal(wordsOf(end.words, source) || 'Audio waveform could not be analyzed', 422);
}

/** ffmpeg names the file with its whole path, which is not the caller's business. */
const wordsOf = (words: string, source: string) => words.replaceAll(source, 'The file').trim();

async function readFfmpegPeakDb(source: string, wish: WaveformWish): Promise<number | null> {
  const measured = ['-vn', '-af', 'aformat=channel_layouts=mono,volumedetect', '-f', 'null', '-'];
  // `volumedetect` reports at the level `info`; with `error`, as in the drawing run, there would
  // be nothing to read.
  const args = ['-hide_banner', '-nostats', '-nostdin', '-loglevel', 'info', ...inputOf(source, wish), ...measured];
  const { end } = await collectFfmpeg(args, { ...LIMITS, mostWords: 4 * 1024 * 1024 });
  // Reads -20 from "max_volume: -20.0 dB". No match gives null rather than an error, so a broken
  // file is refused by the drawing run.
  const [, peak] = /max_volume:\s*(-?\d+(?:\.\d+)?) dB/i.exec(end.words) ?? [];
  return peak === undefined ? null : Number(peak);
}
