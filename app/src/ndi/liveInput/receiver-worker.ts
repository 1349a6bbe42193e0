/*
 * Receives pictures in a process of its own and passes them to the engine one at a time. After the
 * start command receiveLoop captures, thins, packs and buffers; present takes a picture out when
 * it is due and sends it, then waits for its acknowledgement. Module variables hold the state that
 * loop, timers and commands share, with inFlight as the gate. KVM commands go straight to the
 * KvmControl. A failure of the loop ends the process, as does stop.
 */
import { setTimeout as pause } from 'node:timers/promises';
import { messageOf } from '../../utils/errors.ts';
import { limited } from '../../utils/looseValues.ts';
import type { NdiReceiver, ReceivedVideo } from '../binding.ts';
import { clockNow } from '../clock.ts';
import { openParentChannel } from '../helperChannel.ts';
import { startBinding } from '../startBinding.ts';
import { Presentation, Thinning } from './evenPace.ts';
import { normalizeBufferMode, VideoJitterBuffer } from './jitter-buffer.ts';
import { KvmControl } from './KvmControl.ts';
import { openReceiver } from './openReceiver.ts';
import { copied, type Pack, packed } from './packedPictures.ts';
import type {
  NdiLiveInputFrame,
  NdiReceiverConfig,
  NdiReceiverNotice,
  ReceiverCommand,
  ReceiverReport,
} from './receiverMessages.ts';

// Owns the native receiver of the live input. Its end frees the receiver too, whatever that is waiting for.

const CAPTURE_MS = 1000;
const AFTER_FAILURE_MS = 50;
const STATISTICS_MS = 500;

let buffer: VideoJitterBuffer<NdiLiveInputFrame> | undefined;
let presentation: Presentation<NdiLiveInputFrame> | undefined;
/** The picture that the engine has not acknowledged yet. */
let inFlight: number | null = null;
let lastSequence = 0;
let due: NodeJS.Timeout | undefined;
let statistics: NodeJS.Timeout | undefined;
let started = false;
let stopping = false;

const parent = openParentChannel<ReceiverCommand, ReceiverReport>(
  { uncaught: 'NDI_RECEIVER_UNCAUGHT', rejection: 'NDI_RECEIVER_REJECTION' },
  (message) => {
    if (message.type === 'start') void start(message.config);
    // A late acknowledgement, whose number isn't the one on its way, is ignored; it would let a
    // second picture out.
    if (message.type === 'ack-video' && message.sequence === inFlight) freeWay();
    if (message.type === 'reset-video-flow') freeWay();
    if (message.type === 'kvm-input') kvm.take(message.input);
    if (message.type === 'release-kvm') kvm.release();
    if (message.type === 'stop') stop();
  },
  () => kvm.release(),
);

const report = (message: ReceiverReport) => {
  // After stop nothing more is told; 'stopped' goes out past this check and is the last report.
  if (!stopping) parent.post(message);
};
const notice = (status: NdiReceiverNotice) => report({ type: 'status', status });
const kvm = new KvmControl({ notice, failure: (error) => report({ type: 'kvm-error', error }) });

async function start(config: NdiReceiverConfig): Promise<void> {
  if (started) return;
  started = true;
  const maxFrameRate = limited(config.maxFrameRate || undefined, 1, 60, 30);
  const mode = normalizeBufferMode(config.bufferMode);
  buffer = new VideoJitterBuffer({ mode, adaptive: config.adaptiveBuffering, frameRate: maxFrameRate });
  presentation = new Presentation(buffer);
  try {
    const binding = await startBinding(config.modulePath ?? '');
    const receiver = await openReceiver(binding, config);
    kvm.connect(receiver.kvm);
    const { kvmApiAvailable, kvmSupported } = kvm;
    const { colorFormat, bandwidth } = receiver;
    report({ type: 'ready', source: config.source, colorFormat, bandwidth, kvmApiAvailable, kvmSupported });
    statistics = setInterval(tellStatistics, STATISTICS_MS);
    // packed reads four bytes a pixel as RGBA, so other formats are copied as they are.
    const isRgba = colorFormat === binding.COLOR_FORMAT_RGBX_RGBA;
    await receiveLoop(receiver, new Thinning(maxFrameRate), isRgba ? packed : copied);
  } catch (error) {
    if (!stopping) parent.fatal(error, 'NDI_RECEIVER_FAILED');
  }
}

async function receiveLoop(receiver: NdiReceiver, thinning: Thinning, pack: Pack): Promise<void> {
  while (!stopping) {
    const video = await capture(receiver);
    if (!video || stopping) continue;
    const rate = video.frameRateN / Math.max(1, video.frameRateD);
    // The buffer counts pictures after thinning: 50 a second with a limit of 30 leaves 25.
    buffer!.setFrameRate(thinning.rateOf(rate));
    // Asked before packing, so that no JPEG is made of a picture that is left out.
    if (!thinning.takes(rate, clockNow())) continue;
    const { xres, yres, frameRateN, frameRateD, fourCC, pictureAspectRatio, frameFormatType } = video;
    const layout = { xres, yres, frameRateN, frameRateD, fourCC, pictureAspectRatio, frameFormatType };
    const times = { timestamp: String(video.timestamp), timecode: String(video.timecode) };
    lastSequence += 1;
    // The time of receipt is taken by push after packing, so packing doesn't count as latency.
    buffer!.push({ sequence: lastSequence, type: 'video', ...layout, ...times, ...(await pack(video)) });
    present();
  }
}

/** The next picture; nothing when none came, and the source may still send one. */
async function capture(receiver: NdiReceiver): Promise<ReceivedVideo | undefined> {
  try {
    const video = await receiver.video(CAPTURE_MS);
    if (!video?.type || video.type === 'video') return video;
    const frameType = String(video.type);
    if (/status[_-]?change/i.test(frameType)) kvm.refresh();
    notice({ state: 'non-video', frameType });
  } catch (error) {
    const message = messageOf(error);
    const isOther = /non-video data/i.test(message);
    const isLate = /requested time interval|not found|timed?\s*out/i.test(message);
    if (stopping) return undefined;
    // Loss is tested first: a message that also speaks of a time-out still ends the loop, as does
    // one that nothing here recognises.
    if (/connection\s+lost|error response/i.test(message) || !(isOther || isLate)) throw error;
    if (isOther) kvm.refresh();
    notice({ state: isOther ? 'non-video' : 'waiting', message });
    // Without the pause a capture that fails at once would be repeated without rest.
    await pause(AFTER_FAILURE_MS);
  }
  return undefined;
}

/** One picture at a time is on its way, and each leaves when it is due. */
function present(): void {
  // Called after a push, by freeWay and by its own timer; clearing it leaves at most one.
  clearTimeout(due);
  if (!buffer || !presentation || inFlight !== null || stopping) return;
  const frame = presentation.next(clockNow());
  if (frame) {
    inFlight = frame.sequence;
    report({ type: 'video', frame, droppedFrames: buffer.droppedFrames });
    return;
  }
  const wait = presentation.wait(clockNow());
  // Rounded up, as a timer cuts fractions off and would fire too early: 12.3 becomes 13. With no
  // wait left the buffer is short of pictures, and the next push calls present again.
  if (wait > 0) due = setTimeout(present, Math.ceil(wait));
}

function freeWay(): void {
  inFlight = null;
  present();
}

function tellStatistics(): void {
  report({ type: 'statistics', droppedFrames: buffer!.droppedFrames, ...buffer!.stats() });
}

function stop(): void {
  if (stopping) return;
  // Before stopping is set, or a failure of the release could no longer be reported.
  kvm.release();
  stopping = true;
  clearTimeout(due);
  clearInterval(statistics);
  parent.post({ type: 'stopped' });
  parent.exitSoon(0);
}
