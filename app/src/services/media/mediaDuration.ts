import { ServiceError } from '../../utils/errors.ts';
import { ffmpegExecutable } from '../../utils/ffmpegExecutable.ts';
import { ffmpegInput } from '../../utils/ffmpegInput.ts';
import { runFfmpeg } from '../../utils/runFfmpeg.ts';
import { SerialQueue } from '../../utils/SerialQueue.ts';

const MAX_ACTIVE_PROBES = 2;
const TIMEOUT_MS = 8000;
const WORDS = 1024 * 1024;
const WARNING_MS = 30_000;

let active = 0;
let warnedAt = Number.NEGATIVE_INFINITY;
const listings = new SerialQueue();

/**
 * Seconds of a media file or address, or null when it tells none. Only ffmpeg reads the file: one that hangs keeps its
 * place among the probes until it is gone, but nobody waits for it any longer. `waits` is for listings, which take one
 * file after the other and go without a length while others ask.
 */
export async function mediaDurationOf(path: string, { waits = false } = {}): Promise<number | null> {
  if (!waits) return probeMediaDuration(path);
  return listings.run('', () =>
    probeMediaDuration(path).catch((error) => {
      if (error.code === 'MEDIA_DURATION_BUSY') return null;
      throw error;
    }),
  );
}

export async function probeMediaDuration(path: string, timeoutMs = TIMEOUT_MS): Promise<number | null> {
  if (!ffmpegExecutable) return null;
  if (active >= MAX_ACTIVE_PROBES) throw busy();
  active += 1;
  const args = ['-hide_banner', '-nostdin', ...ffmpegInput(path)];
  const { output, ended } = runFfmpeg(args, { purpose: 'media length', deadlineMs: timeoutMs, mostWords: WORDS });
  output.resume();
  const gone = ended.finally(() => {
    active -= 1;
  });
  let impatience: NodeJS.Timeout | undefined;
  const late = new Promise<null>((resolve) => {
    impatience = setTimeout(resolve, timeoutMs, null);
  });
  const end = await Promise.race([gone, late]);
  clearTimeout(impatience);
  return end && !end.stopped ? durationIn(end.words) : null;
}

function busy(): ServiceError {
  if (performance.now() - warnedAt > WARNING_MS) {
    warnedAt = performance.now();
    console.warn('[MediaDurationProbe] Duration probes are busy; retry after running FFmpeg processes exit.');
  }
  return new ServiceError('Media duration analysis is busy', { code: 'MEDIA_DURATION_BUSY', statusCode: 503 });
}

function durationIn(words: string): number | null {
  const [, hours, minutes, seconds] = /Duration:\s*(\d+):(\d+):(\d+(?:\.\d+)?)/i.exec(words) ?? [];
  return Number(hours) * 3600 + Number(minutes) * 60 + Number(seconds) || null;
}
