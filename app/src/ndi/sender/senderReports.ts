/*
 * Turns one report of the sender process into an output's figures, warnings and errors. The report
 * goes to `output.sending` first, and a handler chosen by its type then reads the refreshed
 * figures. Slow sends and long waits become warnings, and slow or late sound can also make the
 * picture give way. A completed send clears the send error of its kind, while a failed one sets
 * it.
 */
import type { SerializedError } from '../../utils/errors.ts';
import type { EngineCore } from '../EngineCore.ts';
import type { NdiOutput } from '../outputs.ts';
import { slowDown } from '../pictures/pacing.ts';
import type { QueueFigures, SenderReport } from './senderMessages.ts';

/**
 * The bound is inclusive for sends and waits alike: 20 ms gives a warning, 19.9 ms doesn't.
 */
const SLOW_MS = 20;
/**
 * Lies above SLOW_MS, so sound that slows the picture down has reached the warning bound too.
 */
const AUDIO_PRESSURE_MS = 100;

type Sent = { nativeSendMs: number } & QueueFigures;
type Waited = { queueWaitMs: number; taskDurationMs: number } & QueueFigures;
/**
 * Only for the message text: 23.456 reads "23.5" there, while the details keep the full number.
 */
const oneDecimal = (milliseconds: number) => milliseconds.toFixed(1);

/** What the sender process tells about an output becomes the output's figures, errors and findings. */
export function takeOutputReport(core: EngineCore, output: NdiOutput, report: SenderReport): void {
  // Has to come before the handlers: audioDropped shows a count that includes this very drop, and
  // audioSent a peak that includes this report.
  output.sending.take(report);
  // Types without a branch end here. A dropped picture, for instance, is counted by the line above
  // but gives no warning.
  if (report.type === 'video-sent') videoSent(core, output, report);
  else if (report.type === 'video-queue-timing') videoWaited(core, output, report);
  else if (report.type === 'audio-sent') audioSent(core, output, report);
  else if (report.type === 'audio-dropped') audioDropped(core, output, report);
  else if (report.type === 'audio-queue-timing') audioWaited(core, output, report);
  else if (report.type === 'output-error') sendFailed(core, output, report.error);
}

function sendFailed(core: EngineCore, output: NdiOutput, error: SerializedError): void {
  // A failure may come back with every frame. Only one that differs in code or message from the
  // last known error is set, so repeats don't set it again.
  const known = output.lastError;
  if (known?.code !== error.code || known.message !== error.message) core.setOutputError(output, error);
}

function videoSent(core: EngineCore, output: NdiOutput, { nativeSendMs, queueDepth }: Sent): void {
  const { id, pace } = output;
  if (nativeSendMs >= SLOW_MS) {
    core.diagnoseRarely(output, {
      level: 'warning',
      area: 'NDI video',
      code: 'NDI_VIDEO_NATIVE_SEND_SLOW',
      title: 'NDI native video send is taking longer than an audio packet',
      message: `${id} took ${oneDecimal(nativeSendMs)} ms to submit one video frame to NDI.`,
      suggestion:
        'Compare this duration with audio sender queue delay; a slow video send can hold the serialized sender before audio.',
      details: { output: id, nativeSendMs, frameRate: pace.frameRate, queueDepth },
    });
  }
  // Stands outside the condition because a slow frame got out too, and that ends an earlier send
  // failure.
  core.clearOutputError(output, 'NDI_VIDEO_SEND_FAILED');
}

function audioSent(core: EngineCore, output: NdiOutput, { nativeSendMs, queueDepth }: Sent): void {
  const { id, sending, sound } = output;
  // Checks its own, higher bound, so it is called for each sent packet and not just for those that
  // give a warning.
  audioPressure(core, output, nativeSendMs, 'audio native send delay');
  if (nativeSendMs >= SLOW_MS) {
    core.diagnoseRarely(output, {
      level: 'warning',
      area: 'NDI audio',
      code: 'NDI_AUDIO_NATIVE_SEND_SLOW',
      title: 'NDI native audio send exceeded its packet interval',
      message: `${id} took ${oneDecimal(nativeSendMs)} ms to submit one audio packet to NDI.`,
      suggestion:
        'Compare native send duration with sender queue wait and video load to identify whether the NDI sender is the bottleneck.',
      details: {
        output: id,
        nativeSendMs,
        queueDepth,
        queuePeak: sending.queue.queuePeak,
        audioLoopLagMs: sound.lag.newest,
      },
    });
  }
  core.clearOutputError(output, 'NDI_AUDIO_SEND_FAILED');
}

/** Sound that waits so long is about to break: the picture gives way at once. */
function audioPressure(core: EngineCore, output: NdiOutput, milliseconds: number, reason: string): void {
  // An inactive output keeps its pace however long its sound waits.
  if (output.active && milliseconds >= AUDIO_PRESSURE_MS) slowDown(core, output, reason, true);
}

function audioDropped(core: EngineCore, output: NdiOutput, figures: QueueFigures): void {
  // This peak is the report's own. The other audio warnings show the highest one kept in
  // `output.sending`: after a peak of 7, a report with 3 shows 3 here and 7 there.
  const { queueDepth, queuePeak, prebufferMs } = figures;
  core.diagnoseRarely(output, {
    level: 'warning',
    area: 'NDI audio',
    code: 'NDI_AUDIO_SENDER_DROP',
    title: 'NDI sender dropped audio',
    message: `${output.id} dropped an audio packet because its sender queue was full.`,
    suggestion:
      'Check NDI sender load and network conditions; compare the sender queue with audio buffer underrun diagnostics.',
    details: {
      output: output.id,
      droppedAudioPackets: output.sending.droppedBlocks,
      queueDepth,
      queuePeak,
      prebufferMs,
    },
  });
}

function audioWaited(core: EngineCore, output: NdiOutput, report: Waited): void {
  const { queueWaitMs, taskDurationMs, queueDepth } = report;
  // The send time comes from the latest audio-sent report, which need not be about the packet that
  // waited.
  const { soundSend, queue, onTheWay } = output.sending;
  audioPressure(core, output, queueWaitMs, 'audio sender queue delay');
  // Comes after the pressure check. A wait of 15 ms ends here, 60 ms gives a warning, and 120 ms
  // has also slowed an active output's picture by now.
  if (queueWaitMs < SLOW_MS) return;
  core.diagnoseRarely(output, {
    level: 'warning',
    area: 'NDI audio',
    code: 'NDI_AUDIO_SENDER_QUEUE_DELAY',
    title: 'NDI audio waited in the sender queue',
    message: `${output.id} audio waited ${oneDecimal(queueWaitMs)} ms before native send.`,
    suggestion:
      'Compare queue wait with native send duration and video load; a wait at or above 20 ms can disrupt continuous audio.',
    details: {
      output: output.id,
      queueWaitMs,
      nativeSendMs: soundSend.newest,
      taskDurationMs,
      queueDepth,
      queuePeak: queue.queuePeak,
      audioLoopLagMs: output.sound.lag.newest,
      senderVideoPending: onTheWay,
    },
  });
}

/**
 * Unlike waiting sound, a waiting picture never slows the output down here. The send time in the
 * details is that of the last picture sent, or 0 before the first.
 */
function videoWaited(core: EngineCore, output: NdiOutput, { queueWaitMs, queueDepth }: Waited): void {
  if (queueWaitMs < SLOW_MS) return;
  core.diagnoseRarely(output, {
    level: 'warning',
    area: 'NDI video',
    code: 'NDI_VIDEO_SENDER_QUEUE_DELAY',
    title: 'NDI video waited in the sender queue',
    message: `${output.id} video waited ${oneDecimal(queueWaitMs)} ms before native send.`,
    suggestion:
      'Compare video queue wait, native video duration, and audio queue wait to identify contention inside the serialized sender.',
    details: { output: output.id, queueWaitMs, nativeSendMs: output.sending.pictureSendMs, queueDepth },
  });
}
