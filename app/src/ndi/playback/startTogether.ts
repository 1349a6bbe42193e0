/*
 * Brings a clip's first picture onto an output together with the first block of its sound. An
 * attempt waits until both timelines have reached the sound's startSample, then until shortly
 * before the next block, and then asks the page to show the picture. The page may say no, in which
 * case it is asked again until the deadline, and up to three attempts are made. All of this stops
 * once the sound is no longer current. Measured start times are kept on the output, so one clip's
 * start improves the timing of the next.
 */
import { setTimeout as pause } from 'node:timers/promises';
import { messageOf } from '../../utils/errors.ts';
import { limited, recordOf } from '../../utils/looseValues.ts';
import { clockNow } from '../clock.ts';
import type { EngineCore } from '../EngineCore.ts';
import type { NdiMediaItem } from '../media.ts';
import type { NdiOutput } from '../outputs.ts';
import { askPage, localAudioScript, startScript } from './layers.ts';
import type { MediaSound } from './MediaSound.ts';

const MIN_DEADLINE_MS = 950;
const DEADLINE_MARGIN_MS = 750;
const MAX_ATTEMPTS = 3;
const RETRY_DELAY_MS = 100;
/**
 * Used until noteLatency has measured a first start on the output.
 */
const LATENCY_GUESS_MS = 60;
const BLOCK_MARGIN_MS = 10;
const LONGEST_BLOCK_WAIT_MS = 200;
/**
 * Waiting for a block must end this long before the deadline, so that time is left to ask the page
 * more than once.
 */
const KEPT_FOR_START_MS = 400;
const POLL_MS = 10;

/** When it began, on the engine's clock, or why it didn't. */
type Outcome = { begunAt: number } | 'unplayable' | 'late';

const sleep = (milliseconds: number) => pause(milliseconds, undefined, { ref: false });

/** Starts a clip's picture so that its first frame and the first block of its sound meet on the output. */
export async function startTogether(
  core: EngineCore,
  output: NdiOutput,
  item: NdiMediaItem,
  sound: MediaSound,
): Promise<Outcome> {
  for (let attempt = 1; ; attempt += 1) {
    const outcome = await attemptStart(core, output, item, sound);
    // A clip that was replaced or stopped ends here without a report or another attempt.
    // 'unplayable' is tried again just as 'late' is.
    if (typeof outcome === 'object' || !sound.isCurrent) return outcome;
    if (outcome === 'late') reportLate(core, output, sound, attempt);
    if (attempt === MAX_ATTEMPTS) return outcome;
    await sleep(RETRY_DELAY_MS);
  }
}

async function attemptStart(
  core: EngineCore,
  output: NdiOutput,
  item: NdiMediaItem,
  sound: MediaSound,
): Promise<Outcome> {
  const deadline = clockNow() + deadlineMs(output);
  while (clockNow() < deadline && sound.isCurrent) {
    // The second wait is worked out only when the first is 0. After a sleep both are computed
    // anew, because the timelines and the next block have moved.
    const wait = untilBoth(output, sound) || untilNextBlock(output, deadline);
    if (wait > 0) {
      await sleep(wait);
      continue;
    }
    const asked = clockNow();
    try {
      const shown = await showPicture(output, item);
      if (shown) {
        // `ago` is how long before its answer the page showed the picture, kept within the
        // duration of the call. Asked at 1000 and answered at 1080 with an `ago` of 20, the clip
        // began at 1060.
        const begunAt = clockNow() - limited(recordOf(shown).ago, 0, clockNow() - asked, 0);
        // A clip that is no longer current doesn't count for the latency, but the caller still
        // learns that its picture began.
        if (sound.isCurrent) noteLatency(output, begunAt - asked);
        return { begunAt };
      }
    } catch (error) {
      if (sound.isCurrent) reportFailure(core, output, sound, messageOf(error));
      return 'unplayable';
    }
    // Reached when the page isn't ready, and also when there is no window, since askPage then
    // gives undefined.
    await sleep(POLL_MS);
  }
  return 'late';
}

/**
 * Buffers of 500 and 300 ms give 500 + 750 = 1250 ms. Up to a buffer of 200 ms the minimum of 950
 * holds.
 */
const deadlineMs = ({ videoBufferMs, audioBufferMs }: NdiOutput) =>
  Math.max(MIN_DEADLINE_MS, Math.max(videoBufferMs, audioBufferMs) + DEADLINE_MARGIN_MS);

/** Picture and sound of the output have both reached the place from which the clip may begin. */
const untilBoth = ({ timeline }: NdiOutput, { startSample }: MediaSound) =>
  timeline.picture < startSample || timeline.sound < startSample ? POLL_MS : 0;

/** The sound can only enter with a block, so the picture is asked for just before one. */
function untilNextBlock(output: NdiOutput, deadline: number): number {
  const now = clockNow();
  const wait =
    (output.timeline.nextBlockAt ?? now) - now - (output.videoStartLatencyMs ?? LATENCY_GUESS_MS) - BLOCK_MARGIN_MS;
  // A block 150 ms away with a latency of 60 gives a wait of 80 ms. A wait beyond 200 ms, or one
  // that runs into the time kept for the start, counts as none, and the page is asked at once.
  return wait > 0 && wait <= LONGEST_BLOCK_WAIT_MS && now + wait < deadline - KEPT_FOR_START_MS ? wait : 0;
}

/**
 * Both calls go in one script joined by a comma, so local sound is set before the picture starts
 * and the result is that of the start.
 */
const showPicture = (output: NdiOutput, { id, isHeardHere }: NdiMediaItem): Promise<unknown> =>
  askPage(output, `${localAudioScript(id, isHeardHere)}, ${startScript(id)}`);

/** Smoothed: one slow start doesn't delay all that follow. */
function noteLatency(output: NdiOutput, latency: number): void {
  const before = output.videoStartLatencyMs;
  // After 60 ms, a start that took 100 ms gives 80.
  output.videoStartLatencyMs = before === undefined ? latency : Math.round((before + latency) / 2);
}

function reportFailure(core: EngineCore, output: NdiOutput, { name }: MediaSound, message: string): void {
  core.diagnose({
    level: 'error',
    area: 'Media playback',
    code: 'VIDEO_START_SCRIPT_FAILED',
    title: 'Video could not start',
    message: `${name} could not start on ${output.id}: ${message}`,
    suggestion: 'Retry the item. If it repeats, copy the diagnostics and check that the media file is still available.',
    details: { output: output.id, source: name },
  });
}

function reportLate(core: EngineCore, output: NdiOutput, { id, name }: MediaSound, attempt: number): void {
  core.logger.warn?.('[NDI] A/V start barrier timed out', { output: output.id, source: id, attempt });
  const isLast = attempt === MAX_ATTEMPTS;
  const deadline = deadlineMs(output);
  core.diagnose({
    level: isLast ? 'error' : 'warning',
    area: 'Media playback',
    code: 'VIDEO_START_TIMEOUT',
    title: 'Video did not start within the buffer deadline',
    message: `${name} could not become ready on ${output.id} within ${deadline} ms (attempt ${attempt}/${MAX_ATTEMPTS}).`,
    suggestion: isLast
      ? 'Retry the item. For alpha video, leave the row selected briefly so Torva can prepare its playback cache.'
      : 'Torva is retrying the start automatically.',
    details: { output: output.id, source: name, deadlineMs: deadline, attempt },
  });
}
