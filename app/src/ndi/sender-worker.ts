/*
 * Opens one native sender for each configured output and passes the engine's frames to it,
 * answering over the parent channel. A frame goes through send, which queues a task in the
 * output's line; in its turn the task prepares the frame, submits it and reports the end. Frames
 * find a sender only once start has opened it, and come back as errors before that. The stopping
 * flag mutes report while stop lets queued work finish.
 */
import { constants, setPriority } from 'node:os';
import { ServiceError, serializeError } from '../utils/errors.ts';
import type { NdiBinding, NdiSender } from './binding.ts';
import { toBuffer, validateAudioFrame, validateVideoFrame } from './frame-validation.ts';
import { isShared, type NdiVideoFrame } from './frames.ts';
import { openParentChannel } from './helperChannel.ts';
import { unpremultiplyBgra } from './pictures/pixels.ts';
import { type SendTiming, SerializedSendBuffer } from './send-buffer.ts';
import type { NdiSenderConfig, ReadyOutput, SenderCommand, SenderReport } from './sender/senderMessages.ts';
import { PictureReader } from './sender/sharedPictures.ts';
import { startBinding } from './startBinding.ts';

// Owns every native NDI sender. A crash of native code ends this process, never the desktop.

type Frame<Kind extends 'video' | 'audio'> = Extract<SenderCommand, { type: Kind }>;

const VIDEO_QUEUE_DIAGNOSTIC_THRESHOLD_MS = 20;
const FAILED = { video: 'NDI_VIDEO_SEND_FAILED', audio: 'NDI_AUDIO_SEND_FAILED' };

const senders = new Map<string, NdiSender>();
/** The memory that each output's pictures are read into, and which one is there with straight alpha. */
const canvases = new Map<string, { memory: Buffer; straight?: number | undefined }>();
const sends = new SerializedSendBuffer();
let pictures: PictureReader | undefined;
let started = false;
let stopping = false;

const parent = openParentChannel<SenderCommand, SenderReport>(
  { uncaught: 'NDI_SENDER_UNCAUGHT', rejection: 'NDI_SENDER_REJECTION' },
  (message) => {
    if (message.type === 'start') void start(message.config);
    if (message.type === 'video') void sendVideo(message);
    if (message.type === 'audio') void sendAudio(message);
    if (message.type === 'connections') void countConnections(message.outputId, message.id);
    if (message.type === 'sourcename') tellSourceName(message.outputId, message.id);
    if (message.type === 'stop') void stop();
  },
);

try {
  setPriority(constants.priority.PRIORITY_HIGH);
} catch {
  // systems that don't allow it run us like any other process
}

const report = (message: SenderReport) => {
  if (!stopping) parent.post(message);
};
const figures = (outputId: string) => ({
  queueDepth: sends.depth(outputId),
  queuePeak: sends.peakDepth(outputId),
  prebufferMs: sends.prebufferMs,
});

async function start(config: NdiSenderConfig): Promise<void> {
  // The flag is never taken back: a failed start is fatal, and a second try needs a new process.
  if (started) return;
  started = true;
  try {
    const binding = await startBinding(config.modulePath);
    if (config.pictures) pictures = await PictureReader.open(config.pictures);
    const outputs: Record<string, ReadyOutput> = {};
    // Opened one after another, and ready goes out only after the last: one sender that can't be
    // opened fails the whole start.
    for (const [outputId, { sourceName }] of Object.entries(config.outputs)) {
      outputs[outputId] = await addSender(binding, outputId, sourceName);
    }
    const ndiVersion = binding.version?.() ?? null;
    report({ type: 'ready', outputs, ndiVersion, localOnly: binding.localOnly === true });
  } catch (error) {
    parent.fatal(error, 'NDI_SENDER_START_FAILED');
  }
}

/** The engine paces both kinds itself: a clocked video send would block the sound behind it. */
async function addSender(binding: NdiBinding, outputId: string, sourceName: string): Promise<ReadyOutput> {
  const sender = await binding.send({ name: sourceName, clockVideo: false, clockAudio: false });
  senders.set(outputId, sender);
  return {
    sourceName,
    advertisedName: sender.sourcename?.() ?? sourceName,
    nativeUnpremultiply: sender.nativeUnpremultiply === true,
  };
}

function sendVideo(message: Frame<'video'>): Promise<void> {
  return send(message, async (sender) => {
    const { outputId, frame } = message;
    const checked = validateVideoFrame({ ...frame, data: await pixels(outputId, frame.data, sender) });
    const native = { ...checked, timecode: BigInt(frame.timecode), unpremultiplyAlpha: true };
    // Handed back instead of called, so that send can time the native call without the checks and
    // the copying.
    return () => sender.video(native);
  });
}

function sendAudio(message: Frame<'audio'>): Promise<void> {
  return send(message, async (sender) => {
    const checked = validateAudioFrame({ ...message.frame });
    const native = { ...checked, timecode: BigInt(message.frame.timecode) };
    return () => sender.audio(native);
  });
}

/** Each output sends one picture at a time, so that one buffer for each is enough. Shared ones come as painted. */
async function pixels(outputId: string, data: NdiVideoFrame['data'], sender: NdiSender): Promise<Buffer> {
  if (!isShared(data)) return toBuffer(data, 'video');
  if (!pictures) throw new ServiceError('No shared pictures were announced', { code: 'NDI_VIDEO_BUFFER_INVALID' });
  let canvas = canvases.get(outputId);
  // Memory that is large enough is kept, and a smaller picture uses only its first bytes. New
  // memory has no straight version, so the picture is read again.
  if (!canvas || canvas.memory.length < data.length) {
    canvas = { memory: Buffer.allocUnsafeSlow(data.length) };
    canvases.set(outputId, canvas);
  }
  // most graphics stand still most of the time
  if (canvas.straight === data.version) return canvas.memory.subarray(0, data.length);
  // Forgotten before the read: if reading or converting fails halfway, the old version number must
  // not vouch for mixed pixels.
  canvas.straight = undefined;
  const picture = await pictures.read(data, canvas.memory);
  if (sender.nativeUnpremultiply === true) return picture;
  unpremultiplyBgra(picture);
  // Noted only once the alpha is straight, so the same version can skip both steps next time. A
  // sender that converts natively never gets here, and its pictures are read every time.
  canvas.straight = data.version;
  return picture;
}

/** The road of every frame: behind the output's earlier sends, checked, into native code, and its end reported. */
async function send(
  message: Frame<'video'> | Frame<'audio'>,
  prepare: (sender: NdiSender) => Promise<() => Promise<void>>,
): Promise<void> {
  const { type: kind, outputId, id } = message;
  const fail = (error: unknown) =>
    report({ type: 'output-error', kind, outputId, id, error: serializeError(error, FAILED[kind]) });
  if (!senders.has(outputId)) return fail(new Error('No sender'));

  const task = async () => {
    const sender = senders.get(outputId);
    if (!sender) return;
    const submit = await prepare(sender);
    const begun = performance.now();
    await submit();
    const nativeSendMs = performance.now() - begun;
    // Noted before the report goes out: the engine looks at the last one sent when its road is
    // full, and can free places before it has read the messages.
    if (kind === 'video') pictures?.noteSent(outputId, id);
    report({ type: `${kind}-sent`, outputId, id, nativeSendMs, ...figures(outputId) });
  };
  const onTiming = (timing: SendTiming) => {
    // A video wait of 19 ms stays unreported and one of 20 ms is reported; sound is reported at
    // any wait.
    if (kind === 'video' && timing.queueWaitMs < VIDEO_QUEUE_DIAGNOSTIC_THRESHOLD_MS) return;
    report({ type: `${kind}-queue-timing`, outputId, id, ...timing, ...figures(outputId) });
  };
  try {
    const outcome = await sends.enqueue(outputId, kind, task, onTiming);
    // The task itself returns nothing, so an outcome exists only when the buffer dropped the send:
    // a video pushed out by a newer one, or sound refused by a full queue.
    if (outcome?.dropped) report({ type: `${kind}-dropped`, outputId, id, ...figures(outputId) });
  } catch (error) {
    fail(error);
  }
}

async function countConnections(outputId: string, id?: number): Promise<void> {
  // Queued as control, so the question doesn't meet a running send of the same output. When that
  // queue is full it is dropped, and no answer goes out.
  await sends.enqueue(outputId, 'control', async () => {
    const count = attempt(() => senders.get(outputId)?.connections?.()) ?? 0;
    report({ type: 'connections', outputId, id, count });
  });
}

function tellSourceName(outputId: string, id?: number): void {
  const name = attempt(() => senders.get(outputId)?.sourcename?.()) ?? null;
  report({ type: 'sourcename', outputId, id, name });
}

async function stop(): Promise<void> {
  if (stopping) return;
  // Set first, so that the ends of the remaining sends aren't reported. The queues must drain
  // before the senders are destroyed, since waiting tasks still look them up.
  stopping = true;
  await sends.drain();
  // The async wrapper turns a throw into a rejection, and allSettled accepts those, so one failing
  // destroy holds back neither the others nor the exit.
  await Promise.allSettled([...senders.values()].map(async (sender) => sender.destroy?.()));
  senders.clear();
  sends.clear();
  // Posted directly, because report is mute by now.
  parent.post({ type: 'stopped' });
  parent.exitSoon(0);
}

function attempt<T>(read: () => T): T | undefined {
  try {
    return read();
  } catch {
    return undefined;
  }
}
