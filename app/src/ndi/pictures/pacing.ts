import { clockNow } from '../clock.ts';
import type { EngineCore } from '../EngineCore.ts';
import { isRenderOutput } from '../outputIds.ts';
import type { NdiOutput } from '../outputs.ts';
import { hasOpenMicrophone } from '../sound/microphones.ts';

const RECEIVER_GRACE_MS = 30_000;
const IDLE_RENDER_CAPTURE_FRAME_RATE = 10;
const IDLE_AUX_CAPTURE_FRAME_RATE = 2;
const IDLE_SEND_FRAME_RATE = 1;
/** The first step up from overload: straight to the maximum could bring the overload back at once. */
const FIRST_RECOVERY_FRAME_RATE = 25;
const ADAPTIVE_FLOOR = 10;
const OVERLOAD_SAMPLES = 3;
const RECOVERY_SAMPLES = 5;
const OVERLOADED = { drops: 8, queueDepth: 4, audioLagMs: 60, eventLoopMs: 35, captureShare: 0.85 };
const LOW_CAPTURE = { share: 0.85, samples: 3 };
const HIGH_QUEUE_DEPTH = 8;

export const adaptiveRate = (output: NdiOutput): number => output.adaptiveFrameRate || output.maxFrameRate;

const isWatched = (output: NdiOutput) =>
  output.connectedReceivers > 0 ||
  (output.lastReceiverAt !== null && clockNow() - output.lastReceiverAt < RECEIVER_GRACE_MS);
const playsMedia = (output: NdiOutput) => output.mediaSourceIds.size > 0 || output.audioSources.size > 0;

function isNeeded(core: EngineCore, output: NdiOutput): boolean {
  return (
    output.testPattern?.enabled === true || playsMedia(output) || isWatched(output) || core.feeds.isStreamed(output.id)
  );
}

/** How often the output's page is painted now. An open microphone keeps it at full speed. */
export function captureFrameRate(core: EngineCore, output: NdiOutput): number {
  if (isNeeded(core, output) || hasOpenMicrophone(output)) return adaptiveRate(output);
  const idle = isRenderOutput(output.id) ? IDLE_RENDER_CAPTURE_FRAME_RATE : IDLE_AUX_CAPTURE_FRAME_RATE;
  return Math.min(output.maxFrameRate, idle);
}

/** How often a frame is sent now. */
export function sendFrameRate(core: EngineCore, output: NdiOutput): number {
  return isNeeded(core, output) ? adaptiveRate(output) : Math.min(output.maxFrameRate, IDLE_SEND_FRAME_RATE);
}

/** The rate as receivers are told it: at the engine's own rate the exact fraction. */
export function advertisedRate(core: EngineCore, rate: number): { frameRateN: number; frameRateD: number } {
  const { clockRate, frameRateN, frameRateD } = core.settings;
  return rate === clockRate ? { frameRateN, frameRateD } : { frameRateN: rate, frameRateD: 1 };
}

export function applyCaptureFrameRate(core: EngineCore, output: NdiOutput, force = false): void {
  if (!output.window || output.window.destroyed) return;
  const rate = captureFrameRate(core, output);
  if (rate === output.captureFrameRate && !force) return;
  output.window.setFps(rate);
  output.captureFrameRate = rate;
}

/** Once a second: what an output achieved, whether it is overloaded, and what follows from that. */
export function updateOutputRates(core: EngineCore, output: NdiOutput): void {
  const now = clockNow();
  const before = output.rateSample;
  const seconds = Math.max(1, now - before.at) / 1000;
  const perSecond = (count: number) => Math.round((count / seconds) * 10) / 10;
  output.capturedFps = perSecond(output.capturedFrames - before.capturedFrames);
  output.sentFps = perSecond(output.sentFrames - before.sentFrames);
  output.captureWorkMaxMsLastSecond = output.captureWorkMaxMs;
  output.captureWorkMaxMs = 0;

  const reasons = overloadReasons(core, output, Math.max(0, output.droppedFrames - before.droppedFrames));
  adaptFrameRate(core, output, { overloaded: reasons.length > 0, reason: reasons.join(', '), allowRecovery: true });
  if (output.mediaSourceIds.size > 0) checkMedia(core, output);
  else output.lowCaptureSamples = 0;

  const { capturedFrames, sentFrames, droppedFrames } = output;
  output.rateSample = { at: now, capturedFrames, sentFrames, droppedFrames };
  output.audioLoopMaxLagMsLastSecond = output.audioLoopMaxLagMs;
  output.audioSenderQueueWaitMaxMsLastSecond = output.audioSenderQueueWaitMaxMs;
  output.audioSenderSendMaxMsLastSecond = output.audioSenderSendMaxMs;
  output.audioLoopMaxLagMs = 0;
  output.audioSenderQueueWaitMaxMs = 0;
  output.audioSenderSendMaxMs = 0;
}

function overloadReasons(core: EngineCore, output: NdiOutput, dropped: number): string[] {
  const underLoad =
    playsMedia(output) || hasOpenMicrophone(output) || isWatched(output) || core.feeds.isStreamed(output.id);
  if (!underLoad) return [];
  const frameMs = 1000 / sendFrameRate(core, output);
  const checks: [string, boolean][] = [
    ['video drops', dropped >= OVERLOADED.drops],
    ['sender queue', output.senderQueueDepth >= OVERLOADED.queueDepth],
    ['audio scheduling', output.audioLoopMaxLagMs >= OVERLOADED.audioLagMs],
    ['event-loop lag', core.eventLoopDelayP95Ms >= OVERLOADED.eventLoopMs],
    ['frame capture', output.captureWorkEmaMs > frameMs * OVERLOADED.captureShare],
  ];
  return checks.filter(([, overloaded]) => overloaded).map(([reason]) => reason);
}

interface LoadSample {
  overloaded: boolean;
  reason: string;
  allowRecovery?: boolean;
  /** Delayed sound: the rate is halved at once. */
  urgent?: boolean;
}

/** A stuttering picture can be recovered, starved sound clicks: under lasting load the picture gives way. */
export function adaptFrameRate(core: EngineCore, output: NdiOutput, sample: LoadSample): void {
  if (output.maxFrameRate < ADAPTIVE_FLOOR) return;
  if (sample.overloaded) overload(core, output, sample);
  else recover(core, output, sample.allowRecovery === true);
}

function overload(core: EngineCore, output: NdiOutput, { reason, urgent }: LoadSample): void {
  const current = adaptiveRate(output);
  output.adaptiveRecoverySamples = 0;
  output.adaptiveOverloadSamples += 1;
  if (urgent) output.adaptiveOverloadSamples = Math.max(OVERLOAD_SAMPLES, output.adaptiveOverloadSamples);
  if (current <= ADAPTIVE_FLOOR || output.adaptiveOverloadSamples < OVERLOAD_SAMPLES) return;
  const rate = Math.max(ADAPTIVE_FLOOR, Math.floor(current / 2));
  output.adaptiveFrameRate = rate;
  output.adaptiveReason = reason || 'sustained load';
  output.adaptiveOverloadSamples = 0;
  core.diagnose({
    level: 'warning',
    area: 'NDI performance',
    code: 'NDI_ADAPTIVE_FRAME_RATE_REDUCED',
    title: 'NDI frame rate reduced to protect realtime playback',
    message: `${output.id} frame rate was reduced from ${current} to ${rate} fps after sustained overload.`,
    suggestion:
      'Reduce other CPU-heavy work or media complexity. Torva will raise the frame rate step by step after a sustained stable period.',
    details: {
      output: output.id,
      previousFrameRate: current,
      frameRate: rate,
      reason: output.adaptiveReason,
      audioLoopMaxLagMs: output.audioLoopMaxLagMs,
      eventLoopDelayP95Ms: core.eventLoopDelayP95Ms,
      captureWorkMaxMs: output.captureWorkMaxMsLastSecond,
      senderQueueDepth: output.senderQueueDepth,
      senderQueuePeak: output.senderQueuePeak,
      ...core.processIds(output),
    },
  });
  applyCaptureFrameRate(core, output);
}

function recover(core: EngineCore, output: NdiOutput, allowed: boolean): void {
  const current = adaptiveRate(output);
  output.adaptiveOverloadSamples = 0;
  if (!allowed || current >= output.maxFrameRate) return;
  output.adaptiveRecoverySamples += 1;
  if (output.adaptiveRecoverySamples < RECOVERY_SAMPLES) return;
  const step = current < FIRST_RECOVERY_FRAME_RATE ? FIRST_RECOVERY_FRAME_RATE : current * 2;
  const rate = Math.min(output.maxFrameRate, step);
  output.adaptiveFrameRate = rate;
  output.adaptiveRecoverySamples = 0;
  if (rate === output.maxFrameRate) output.adaptiveReason = null;
  core.diagnose({
    level: 'info',
    area: 'NDI performance',
    code: 'NDI_ADAPTIVE_FRAME_RATE_RESTORED',
    title: 'NDI frame rate increased',
    message: `${output.id} increased to ${rate} fps after sustained stable playback.`,
    details: { output: output.id, frameRate: rate },
  });
  applyCaptureFrameRate(core, output);
}

/** While clips play: does the page show as many pictures as they have, and does the sender keep up? */
function checkMedia(core: EngineCore, output: NdiOutput): void {
  const ndiOutputFps = sendFrameRate(core, output);
  const sourceFps = Math.max(
    0,
    ...[...output.mediaSourceIds].map((id) => output.mediaCommands.get(id)?.sourceFrameRate ?? 0),
  );
  const { id, capturedFps, sentFps, senderQueueDepth: depth } = output;
  const low = capturedFps < Math.min(ndiOutputFps, sourceFps) * LOW_CAPTURE.share;
  output.lowCaptureSamples = low ? output.lowCaptureSamples + 1 : 0;
  if (output.lowCaptureSamples >= LOW_CAPTURE.samples) {
    core.diagnoseRarely(output, {
      level: 'warning',
      area: 'Render capture',
      code: 'RENDER_FRAME_RATE_LOW',
      title: 'Render output dropped below realtime',
      message: `${id} captured ${capturedFps} fps from ${sourceFps} fps source material.`,
      suggestion:
        'The source frame rate is accounted for. This warning now means the renderer is producing fewer unique frames than the media file contains.',
      details: { output: id, capturedFps, sentFps, sourceFps, ndiOutputFps },
    });
  }
  if (depth < HIGH_QUEUE_DEPTH) return;
  core.diagnoseRarely(output, {
    level: 'warning',
    area: 'NDI output',
    code: 'NDI_SENDER_QUEUE_HIGH',
    title: 'NDI sender is falling behind',
    message: `${id} has ${depth} queued audio/video frames.`,
    suggestion:
      'The render is producing frames, but the NDI sender cannot transmit them fast enough. Check system load and the NDI network.',
    details: { output: id, queueDepth: depth, queuePeak: output.senderQueuePeak },
  });
}
