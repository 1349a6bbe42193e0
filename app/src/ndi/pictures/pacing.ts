/*
 * Closes the running second of an output and turns its measurements into a frame rate. Signs of
 * load gathered from the picture, sender, sound and event loop lead to `slowDown`, their absence
 * to `speedUp`. Whether the rate really moves is left to `pace`: when it declines, nothing is
 * diagnosed and the window stays as it is. A change is diagnosed first and then handed to the
 * page's window. Counters are read before they move on to the next second.
 */
import type { EngineCore } from '../EngineCore.ts';
import type { NdiOutput } from '../outputs.ts';
import { captureFrameRate, isInUse, sendFrameRate } from './frameRates.ts';

/**
 * One of these is enough to call an output overloaded. `captureShare` is a part of the frame
 * interval: at 50 fps a frame has 20 ms, so capture work above 17 ms counts.
 */
const OVERLOADED = { drops: 8, queueDepth: 4, audioLagMs: 60, eventLoopMs: 35, captureShare: 0.85 };
/**
 * Twice the depth that counts as overload, so a queue has already asked for a lower rate before it
 * is reported as high.
 */
const HIGH_QUEUE_DEPTH = 8;

/**
 * `force` sets the rate even if it equals the noted one: a newly opened window hasn't been given
 * it, whatever `pace` remembers from the window before.
 */
export function applyCaptureFrameRate(core: EngineCore, output: NdiOutput, force = false): void {
  if (!output.window || output.window.destroyed) return;
  const rate = captureFrameRate(core, output);
  if (rate === output.pace.paintRate && !force) return;
  output.window.setFps(rate);
  output.pace.paintAt(rate);
}

/** Once a second: what an output achieved, whether it is overloaded, and what follows from that. */
export function updateOutputRates(core: EngineCore, output: NdiOutput): void {
  const { pace, picture, sending, sound } = output;
  // Comes first because `slowDown` reports the longest work of the last second, which has to be
  // this one.
  picture.work.nextSecond();
  const { sentPictures: sent, droppedPictures } = sending;
  const dropped = pace.measure({ painted: picture.version, sent, dropped: droppedPictures });
  const reasons = overloadReasons(core, output, dropped);
  if (reasons.length > 0) slowDown(core, output, reasons.join(', '));
  else speedUp(core, output);
  checkMedia(core, output);
  // The lag may move on only now: the overload checks and the diagnosis in `slowDown` both read
  // its `longest`.
  sound.lag.nextSecond();
  sending.nextSecond();
}

function overloadReasons(core: EngineCore, output: NdiOutput, dropped: number): string[] {
  // An output that isn't in use and has no open microphones is never overloaded. Its empty list
  // leads to `speedUp`, so a lowered rate can recover meanwhile.
  if (!isInUse(core, output) && !output.sound.microphones.areOpen) return [];
  const frameMs = 1000 / sendFrameRate(core, output);
  const checks: [string, boolean][] = [
    ['video drops', dropped >= OVERLOADED.drops],
    ['sender queue', output.sending.queue.queueDepth >= OVERLOADED.queueDepth],
    ['audio scheduling', output.sound.lag.longest >= OVERLOADED.audioLagMs],
    ['event-loop lag', core.eventLoopDelayP95Ms >= OVERLOADED.eventLoopMs],
    ['frame capture', output.picture.workMs > frameMs * OVERLOADED.captureShare],
  ];
  return checks.filter(([, overloaded]) => overloaded).map(([reason]) => reason);
}

/**
 * A stuttering picture can be recovered, starved sound clicks: under lasting load the picture gives way, and at once when
 * sound is delayed.
 */
export function slowDown(core: EngineCore, output: NdiOutput, reason: string, atOnce = false): void {
  const { pace, picture, sending, sound } = output;
  // Read before `pace.slowDown`, which changes it; the message needs both rates.
  const { frameRate: previousFrameRate } = pace;
  if (!pace.slowDown(reason, atOnce)) return;
  const { frameRate } = pace;
  const { queueDepth, queuePeak } = sending.queue;
  core.diagnose({
    level: 'warning',
    area: 'NDI performance',
    code: 'NDI_ADAPTIVE_FRAME_RATE_REDUCED',
    title: 'NDI frame rate reduced to protect realtime playback',
    message: `${output.id} frame rate was reduced from ${previousFrameRate} to ${frameRate} fps after sustained overload.`,
    suggestion:
      'Reduce other CPU-heavy work or media complexity. Torva will raise the frame rate step by step after a sustained stable period.',
    details: {
      output: output.id,
      previousFrameRate,
      frameRate,
      reason,
      audioLoopMaxLagMs: sound.lag.longest,
      eventLoopDelayP95Ms: core.eventLoopDelayP95Ms,
      captureWorkMaxMs: picture.work.longestLastSecond,
      senderQueueDepth: queueDepth,
      senderQueuePeak: queuePeak,
      ...core.processIds(output),
    },
  });
  // May still leave the window alone, if the capture rate comes out as before.
  applyCaptureFrameRate(core, output);
}

export function speedUp(core: EngineCore, output: NdiOutput): void {
  if (!output.pace.speedUp()) return;
  const { frameRate } = output.pace;
  core.diagnose({
    level: 'info',
    area: 'NDI performance',
    code: 'NDI_ADAPTIVE_FRAME_RATE_RESTORED',
    title: 'NDI frame rate increased',
    message: `${output.id} increased to ${frameRate} fps after sustained stable playback.`,
    details: { output: output.id, frameRate },
  });
  applyCaptureFrameRate(core, output);
}

/** While clips play: does the page show as many pictures as they have, and does the sender keep up? */
function checkMedia(core: EngineCore, output: NdiOutput): void {
  const ndiOutputFps = sendFrameRate(core, output);
  // The fastest clip counts, and one of unknown rate as 0. The leading 0 keeps an empty list from
  // giving minus infinity.
  const sourceFps = Math.max(0, ...[...output.items.values()].map(({ sourceFrameRate }) => sourceFrameRate ?? 0));
  const { id, pace, sending } = output;
  const { paintedFps: capturedFps, sentFps } = pace;
  // The page can't show more pictures than the clip has or the output sends: 25 fps material on a
  // 50 fps output is held against 25, 60 fps material against 50.
  if (pace.isShortOf(Math.min(ndiOutputFps, sourceFps))) {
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
  const { queueDepth, queuePeak } = sending.queue;
  if (output.items.size === 0 || queueDepth < HIGH_QUEUE_DEPTH) return;
  core.diagnoseRarely(output, {
    level: 'warning',
    area: 'NDI output',
    code: 'NDI_SENDER_QUEUE_HIGH',
    title: 'NDI sender is falling behind',
    message: `${id} has ${queueDepth} queued audio/video frames.`,
    suggestion:
      'The render is producing frames, but the NDI sender cannot transmit them fast enough. Check system load and the NDI network.',
    details: { output: id, queueDepth, queuePeak },
  });
}
