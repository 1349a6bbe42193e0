/*
 * Builds the status snapshot of the engine: its own state, one record for each output, the
 * discovery and the receiver. For an output, the figures of its pace, picture, sender and sound
 * are gathered into one flat record. Media sources and microphones are counted together there, and
 * their names make up the audio source. Error and receiver records are copied, so that a reader
 * who keeps the snapshot doesn't hold the engine's live ones.
 */
import type { MusicEnds } from '../../shared/music.ts';
import type { SerializedError } from '../utils/errors.ts';
import { clockNow } from './clock.ts';
import type { EngineState, NdiDiscoveryState, NdiReceiverState } from './EngineState.ts';
import { musicStatus } from './music/musicOn.ts';
import type { OutputId } from './outputIds.ts';
import type { NdiOutput } from './outputs.ts';
import { advertisedRate, sendFrameRate } from './pictures/frameRates.ts';
import { SECOND_BYTES } from './sound/audioBlocks.ts';

/** One picture a second goes out when nobody watches. */
const LONGEST_PAUSE_MS = 3000;

/**
 * The lastError at this level is the startup error, and while it is set available is false. The
 * outputs, the discovery and the receiver each carry their own.
 */
export interface NdiServiceStatus {
  available: boolean;
  started: boolean;
  stopping: boolean;
  eventLoopDelayP95Ms: number;
  ndiVersion: string | null;
  lastError: SerializedError | null;
  outputs: Record<OutputId, NdiOutputStatus>;
  discovery: NdiDiscoveryState & { sourceCount: number };
  receiver: NdiReceiverState;
}

/**
 * Derived from what outputStatus returns, so a field added there appears here without a second
 * declaration.
 */
export type NdiOutputStatus = ReturnType<typeof outputStatus>;

/** A snapshot that shares nothing with the engine's own records. */
export function buildStatus(core: EngineState): NdiServiceStatus {
  // Object.fromEntries loses the key type. The cast asserts that allOutputs holds an output for
  // each OutputId, which the compiler doesn't check.
  return {
    available: core.senderReady && !core.startupError,
    started: core.started,
    stopping: core.stopping,
    eventLoopDelayP95Ms: core.eventLoopDelayP95Ms,
    ndiVersion: core.ndiVersion,
    lastError: copy(core.startupError),
    outputs: Object.fromEntries(core.allOutputs.map((output) => [output.id, outputStatus(core, output)])) as Record<
      OutputId,
      NdiOutputStatus
    >,
    discovery: { ...core.discovery, lastError: copy(core.discovery.lastError), sourceCount: core.sources.length },
    receiver: copyOfReceiver(core),
  };
}

/**
 * The spread alone would still share the source and the error, so these two are copied separately.
 */
export const copyOfReceiver = ({ receiver }: EngineState): NdiReceiverState => ({
  ...receiver,
  source: copy(receiver.source),
  lastError: copy(receiver.lastError),
});

function outputStatus(core: EngineState, output: NdiOutput) {
  const { pace, picture, sending, sound } = output;
  const microphone = sound.microphones.status();
  const sources = [...sound.sources.values()];
  // Media sources come first, then microphones. The length of this list decides the audio mode and
  // the source count, and an empty list makes audioSource null.
  const names = [...sources, ...microphone.inputs].map(({ name }) => name);
  const testPatternActive = sound.test !== null;
  // The audio buffer is the longest of the queues, not their sum: a source holding half of
  // SECOND_BYTES counts as 500 ms, and beside a microphone at 80 ms the figure is 500. Underruns
  // and dropped blocks are sums, of the output's own and those of its microphones.
  return {
    active: output.active,
    renderReady: output.renderReady,
    responsive: output.responsive,
    goesOut: goesOut(core, output),
    sourceName: sending.advertisedName ?? output.sourceName,
    width: output.width,
    height: output.height,
    ...advertisedRate(core, pace.frameRate),
    configuredFrameRate: pace.setRate,
    activeFrameRate: sendFrameRate(core, output),
    adaptiveFrameRate: pace.frameRate,
    adaptiveReason: pace.reason,
    capturedFps: pace.paintedFps,
    sentFps: pace.sentFps,
    captureWorkMs: picture.work.newest,
    captureWorkEmaMs: picture.workMs,
    captureWorkMaxMsLastSecond: picture.work.longestLastSecond,
    audioLoopLagMs: sound.lag.newest,
    audioLoopMaxLagMs: sound.lag.longestLastSecond,
    senderQueueDepth: sending.queue.queueDepth,
    senderQueuePeak: sending.queue.queuePeak,
    audioSenderQueueWaitMs: sending.soundWait.newest,
    audioSenderQueueWaitMaxMsLastSecond: sending.soundWait.longestLastSecond,
    audioSenderSendDurationMs: sending.soundSend.newest,
    audioSenderSendMaxMsLastSecond: sending.soundSend.longestLastSecond,
    videoSenderQueueWaitMs: sending.pictureWaitMs,
    videoSenderSendDurationMs: sending.pictureSendMs,
    senderVideoPending: sending.onTheWay,
    senderPrebufferMs: sending.queue.prebufferMs,
    connectedReceivers: sending.receivers,
    capturedFrames: picture.version,
    sentFrames: sending.sentPictures,
    droppedFrames: sending.droppedPictures,
    testPatternActive,
    audioMode: audioMode(testPatternActive, names.length),
    audioSource: names.length > 0 ? names.join(', ') : null,
    audioSourceCount: names.length,
    music: musicStatus(output),
    musicEnds: Object.fromEntries(output.musicEnds) as MusicEnds,
    microphone,
    audioFrames: sending.sentBlocks,
    audioMasterGain: sound.masterGain,
    audioMasterMuted: sound.masterMuted,
    audioPeak: sound.peak,
    audioBufferMs: Math.max(
      microphone.bufferMs,
      ...sources.map(({ buffer }) => Math.round((buffer.length / SECOND_BYTES) * 1000)),
    ),
    audioUnderruns: sound.underruns + microphone.underflows,
    audioDroppedFrames: sending.droppedBlocks + microphone.droppedBlocks,
    bufferMode: core.buffer.bufferMode,
    adaptiveBuffering: core.buffer.adaptiveBuffering,
    targetBufferMs: core.buffer.bufferMs,
    videoBufferMs: output.videoBufferMs,
    configuredAudioBufferMs: output.audioBufferMs,
    lastFrameAt: picture.lastFrameAt,
    lastSentAt: sending.lastSentAt,
    lastError: copy(output.lastError),
  };
}

/** The sender lives, and pictures come through it; or they leave as a stream. */
function goesOut({ senderReady, feeds }: EngineState, { id, sending }: NdiOutput): boolean {
  // A stream counts whatever the sender does. Otherwise the last picture must have left less than
  // 3000 ms ago: after 2999 ms the output still goes out, after 3000 it doesn't. That leaves room
  // for the one picture a second of an unwatched output.
  return feeds.isStreamed(id) || (senderReady && clockNow() - sending.leftAt < LONGEST_PAUSE_MS);
}

/**
 * A test pattern outranks the sources, even when some are playing. The number in brackets includes
 * microphones.
 */
function audioMode(testPattern: boolean, sources: number): string {
  if (testPattern) return '48kHz stereo test pip (1kHz)';
  return sources > 0 ? `48kHz stereo media mix (${sources})` : '48kHz stereo silence';
}

/**
 * Copies one level deep, and lets null through as null.
 */
const copy = <T extends object>(record: T | null): T | null => record && { ...record };
