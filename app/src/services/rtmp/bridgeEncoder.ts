/*
 * Runs the broadcast in a helper process and presents that process as an Encoder. The start
 * command goes out once, and from then on the helper's reports settle `ready`, feed the caller's
 * events and tell which ffmpeg process is running. Until the helper says it is ready, a failure or
 * exit rejects the promise; afterwards a reported failure or an exit goes to the events instead.
 */
import type { ChildProcess } from 'node:child_process';
import { endHelper, logHelperOutput, PICTURE_MEMORY, postTo } from '../../ndi/helpers.ts';
import type { NdiLogger } from '../../ndi/settings.ts';
import type { DesktopPlatform } from '../../platform/DesktopPlatform.ts';
import { ServiceError } from '../../utils/errors.ts';
import type { BridgeCommand, BridgeConfig, BridgeReport, BridgeStatistics } from './bridgeMessages.ts';
import type { Encoder, EncoderEvents } from './encoderProcess.ts';

const READY_TIMEOUT_MS = 12_000;
const STOP_MS = 1800;
const HEALTH_LOG_MS = 5000;

export type HelperLauncher = DesktopPlatform['startHelper'];

/** A process of its own that receives the output itself: no full picture passes through this one. */
export function startBridgeEncoder(
  launch: HelperLauncher,
  config: BridgeConfig,
  events: EncoderEvents,
  logger: NdiLogger,
): Encoder {
  const child = launch(new URL('../rtmp-ndi-worker.ts', import.meta.url), {
    name: `Torva RTMP ${config.outputId}`,
    env: PICTURE_MEMORY,
  });
  logHelperOutput(child, '[RTMP NDI bridge]', { debug: logger.info, warn: logger.warn });
  postTo<BridgeCommand>(child, { type: 'start', config });
  return {
    ready: readiness(child, config, events, logger),
    stop: () => endHelper(child, STOP_MS),
    // killed at once, it would leave ffmpeg behind, which a server that hangs holds for ever
    kill: () => void endHelper(child, STOP_MS),
  };
}

function readiness(child: ChildProcess, config: BridgeConfig, events: EncoderEvents, logger: NdiLogger): Promise<void> {
  return new Promise((resolve, reject) => {
    let ready = false;
    // Kept from the encoder-exit report, which comes before the helper itself exits, so that the
    // caller can be told ffmpeg's own code.
    let encoderCode: number | null = null;
    // Set only while ffmpeg is thought to be running. It is cleared when ffmpeg's exit is
    // reported, because the system may give the same number to another process later.
    let encoderPid: number | null = null;
    const health = healthLog(logger);
    const notReady = (message: string, code: string) => reject(new ServiceError(message, { code }));
    // unref keeps this wait from holding the whole process open.
    const timer = setTimeout(
      () => notReady('Timed out while starting the direct NDI bridge.', 'RTMP_NDI_READY_TIMEOUT'),
      READY_TIMEOUT_MS,
    ).unref();
    const take = (report: BridgeReport) => {
      if (report.type === 'progress') events.progress(report.chunk);
      else if (report.type === 'stderr') events.text(report.chunk);
      else if (report.type === 'encoder-exit') {
        encoderCode = report.code;
        encoderPid = null;
      } else if (report.type === 'statistics') {
        // The message type is taken off so that only the counts reach the caller and the health
        // log.
        const { type: _, ...counts } = report;
        events.counted(counts);
        health(counts);
      } else if (report.type === 'ready') {
        ready = true;
        encoderPid = report.pid;
        clearTimeout(timer);
        logger.info?.('[RTMP] Direct NDI source connected', { outputId: config.outputId, source: report.source.name });
        resolve();
      } else if (report.type === 'fatal') {
        const { message = 'The direct NDI bridge failed.', code = 'RTMP_NDI_WORKER_FAILED' } = report.error;
        events.text(`\n${message}`);
        // Once `ready` has resolved, a rejection would go unnoticed, so the failure has to travel
        // through the events.
        if (ready) events.failed(message, new ServiceError(message, { code }));
        else notReady(message, code);
      }
    };
    child.on('message', (message) => take(message as BridgeReport));
    child.on('error', reject);
    child.on('exit', (code, signal) => {
      clearTimeout(timer);
      // A helper that ended without reporting ffmpeg's exit still has its number here; otherwise
      // this is null and nothing is killed.
      endEncoder(encoderPid);
      // ffmpeg's code goes before the helper's, and then the helper's signal is left out. After a
      // report of code 1, a helper ended by SIGTERM is told as 1 and null; without that report it
      // is told as null and SIGTERM.
      if (ready) events.exited(encoderCode ?? code, encoderCode === null ? signal : null);
      else notReady(`The direct NDI bridge exited during startup (${code}).`, 'RTMP_NDI_WORKER_EXITED');
    });
  });
}

/** A process that crashed left its ffmpeg behind, which would keep the server's place for this stream. */
function endEncoder(pid: number | null): void {
  // process.kill throws when no process has that number any more, which is the result wanted here.
  try {
    if (pid !== null) process.kill(pid, 'SIGKILL');
  } catch {
    // it has just ended
  }
}

function healthLog(logger: NdiLogger): (counts: BridgeStatistics) => void {
  // Minus infinity lets the first report through at once.
  let lastAt = Number.NEGATIVE_INFINITY;
  return (counts) => {
    // Reports within five seconds of the last logged one are dropped: after one at 1000 ms, 5900
    // is skipped and 6000 is logged.
    if (performance.now() - lastAt < HEALTH_LOG_MS) return;
    lastAt = performance.now();
    logger.info?.('[RTMP] Direct NDI bridge health', {
      receivedVideo: counts.receivedFrames,
      receivedAudio: counts.receivedAudioBlocks,
      emittedVideo: counts.frames,
      emittedAudio: counts.audioBlocks,
      videoBuffer: counts.videoQueueDepth,
      audioBuffer: counts.audioQueueDepth,
      videoUnderflows: counts.droppedFrames,
      audioUnderflows: counts.droppedAudioBlocks,
    });
  };
}
