/*
 * Compares where a page says its clip's picture is with the sound that is being heard at that
 * moment, and reports the difference as a diagnostic. Samples arrive one by one through
 * handleVideoSyncSample, which keeps a running state for each sound. That state decides whether a
 * sample is judged and whether its level is told now or held back, so that a steady condition
 * doesn't fill the diagnostics.
 */
import { asText } from '../../utils/looseValues.ts';
import { clockNow } from '../clock.ts';
import type { EngineCore } from '../EngineCore.ts';
import type { NdiOutput } from '../outputs.ts';
import { SAMPLE_RATE } from '../sound/audioBlocks.ts';
import { paintingMs } from './layers.ts';
import { MediaSound } from './MediaSound.ts';

/**
 * Both limits still belong to the milder level: 60 ms is info, 61 a warning, 120 a warning and 121
 * an error.
 */
const SYNC_WARNING_MS = 60;
const SYNC_ERROR_MS = 120;
const INFO_INTERVAL_MS = 30_000;
const ALERT_INTERVAL_MS = 5000;
/** A clip that has just begun still finds its pace. */
const UNCOUNTED_SAMPLES = 2;

interface SyncState {
  samples: number;
  peakMs: number;
  lastReportAt: number;
  lastLevel: 'info' | 'warning' | 'error';
}
/**
 * Held weakly, so a state goes with its sound. A clip whose sound was replaced starts counting
 * afresh.
 */
const states = new WeakMap<MediaSound, SyncState>();

/** A page tells where its picture is; the engine knows how much sound it has sent. */
export function handleVideoSyncSample(core: EngineCore, output: NdiOutput, detail: Record<string, unknown>): void {
  const sound = output.sound.sources.get(asText(detail.sourceId));
  const { mediaTime } = detail;
  if (!(sound instanceof MediaSound) || typeof mediaTime !== 'number' || !Number.isFinite(mediaTime)) return;
  // Before the first sample is taken, or once the sound is over, there is no position to compare
  // with.
  if (!sound.playbackReady || sound.finished || sound.ended || sound.mediaSamplesConsumed === 0) return;
  // a block is taken whole, and heard over the 200 ms that follow
  const toCome = Number(output.timeline.sound - output.timeline.soundAt(clockNow())) / SAMPLE_RATE;
  // With position at 10 s and 0.2 s still to come, 9.8 s is what is heard. A negative rest counts
  // as nothing to come.
  const audioTime = sound.position - Math.max(0, toCome);
  // Positive means that the sound is ahead. The picture goes out about a frame after it is drawn:
  // sound at 9.8 s and picture at 9.81 s give −10 + 40 = 30 ms at 25 pictures a second.
  const offsetMs = Math.round((audioTime - mediaTime) * 1000 + paintingMs(output));
  const state = states.get(sound) ?? {
    samples: 0,
    peakMs: 0,
    lastReportAt: Number.NEGATIVE_INFINITY,
    lastLevel: 'info',
  };
  states.set(sound, state);
  state.samples += 1;
  // Also takes in the samples that are not judged, so the peak can exceed every offset reported.
  state.peakMs = Math.max(state.peakMs, Math.abs(offsetMs));
  if (state.samples <= UNCOUNTED_SAMPLES) return;
  const level = levelOf(offsetMs);
  const interval = level === 'info' ? INFO_INTERVAL_MS : ALERT_INTERVAL_MS;
  // A change to warning or error is told at once. A return to info waits until 30 s after the last
  // report.
  const isNew = level !== 'info' && level !== state.lastLevel;
  const now = clockNow();
  if (!isNew && now - state.lastReportAt < interval) return;
  Object.assign(state, { lastReportAt: now, lastLevel: level });
  const name = asText(detail.sourceName) || sound.name || 'Video';
  core.diagnose({
    level,
    area: 'Media playback',
    ...wordsFor(level, name, offsetMs, state.peakMs),
    details: {
      output: output.id,
      source: name,
      offsetMs,
      peakOffsetMs: state.peakMs,
      audioPositionSec: Number(audioTime.toFixed(3)),
      videoPositionSec: Number(mediaTime.toFixed(3)),
      samples: state.samples,
      targetMs: SYNC_WARNING_MS,
    },
  });
}

function levelOf(offsetMs: number): SyncState['lastLevel'] {
  const offset = Math.abs(offsetMs);
  if (offset > SYNC_ERROR_MS) return 'error';
  return offset > SYNC_WARNING_MS ? 'warning' : 'info';
}

function wordsFor(level: SyncState['lastLevel'], name: string, offsetMs: number, peakMs: number) {
  if (level === 'info') {
    return {
      code: 'VIDEO_SYNC_OK',
      title: 'Video Sync = target',
      message: `${name}: audio/video offset ${offsetMs} ms (peak ${peakMs} ms). Video Sync = target.`,
      suggestion: '',
    };
  }
  return {
    code: 'VIDEO_SYNC_DRIFT',
    title: 'Video out of sync with audio',
    message: `${name}: audio/video offset ${offsetMs} ms (audio is ${offsetMs > 0 ? 'ahead of' : 'behind'} video).`,
    suggestion: 'Check decoder and sender-drop diagnostics.',
  };
}
