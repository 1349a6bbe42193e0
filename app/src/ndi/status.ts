import type { MusicEnds } from '../../shared/music.ts';
import type { NdiReceiverStatus } from '../../shared/outputs.ts';
import type { SerializedError } from '../utils/errors.ts';
import { clockNow } from './clock.ts';
import type { EngineCore } from './EngineCore.ts';
import { musicStatus } from './music/musicOn.ts';
import type { OutputId } from './outputIds.ts';
import type { NdiOutput } from './outputs.ts';
import { adaptiveRate, advertisedRate, sendFrameRate } from './pictures/pacing.ts';
import { microphoneStatus } from './sound/microphones.ts';

/** One picture a second goes out when nobody watches. */
const LONGEST_PAUSE_MS = 3000;

export interface NdiDiscoveryState {
  state: 'idle' | 'starting' | 'active' | 'error';
  lastRefreshAt: string | null;
  lastChangeAt: string | null;
  lastError: SerializedError | null;
}

export interface NdiReceiverState extends NdiReceiverStatus {
  pid: number | null;
  frames: number;
  videoQueueFrames: number;
  videoUnderruns: number;
  presentationLatencyMs: number;
  restarts: number;
  lastFrameAt: string | null;
  message: string | null;
  lastError: SerializedError | null;
}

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

export type NdiOutputStatus = ReturnType<typeof outputStatus>;

/** A snapshot that shares nothing with the engine's own records. */
export function buildStatus(core: EngineCore): NdiServiceStatus {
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

export const copyOfReceiver = ({ receiver }: EngineCore): NdiReceiverState => ({
  ...receiver,
  source: copy(receiver.source),
  lastError: copy(receiver.lastError),
});

function outputStatus(core: EngineCore, output: NdiOutput) {
  const microphone = microphoneStatus(output);
  const openMicrophones = microphone.inputs.filter(({ active }) => active);
  const sources = [...output.audioSources.values()];
  const names = [...sources, ...openMicrophones].map(({ name }) => name);
  const testPatternActive = output.testPattern?.enabled === true;
  return {
    active: output.active,
    renderReady: output.renderReady,
    responsive: output.responsive,
    goesOut: goesOut(core, output),
    sourceName: output.advertisedName ?? output.sourceName,
    width: output.width,
    height: output.height,
    ...advertisedRate(core, adaptiveRate(output)),
    configuredFrameRate: output.maxFrameRate,
    activeFrameRate: sendFrameRate(core, output),
    adaptiveFrameRate: adaptiveRate(output),
    adaptiveReason: output.adaptiveReason,
    capturedFps: output.capturedFps,
    sentFps: output.sentFps,
    captureWorkMs: output.captureWorkMs,
    captureWorkEmaMs: output.captureWorkEmaMs,
    captureWorkMaxMsLastSecond: output.captureWorkMaxMsLastSecond,
    audioLoopLagMs: output.audioLoopLagMs,
    audioLoopMaxLagMs: output.audioLoopMaxLagMsLastSecond,
    senderQueueDepth: output.senderQueueDepth,
    senderQueuePeak: output.senderQueuePeak,
    audioSenderQueueWaitMs: output.audioSenderQueueWaitMs,
    audioSenderQueueWaitMaxMsLastSecond: output.audioSenderQueueWaitMaxMsLastSecond,
    audioSenderSendDurationMs: output.audioSenderSendDurationMs,
    audioSenderSendMaxMsLastSecond: output.audioSenderSendMaxMsLastSecond,
    videoSenderQueueWaitMs: output.videoSenderQueueWaitMs,
    videoSenderSendDurationMs: output.videoSenderSendDurationMs,
    senderVideoPending: output.senderVideoPending,
    senderPrebufferMs: output.senderPrebufferMs,
    connectedReceivers: output.connectedReceivers,
    capturedFrames: output.capturedFrames,
    sentFrames: output.sentFrames,
    droppedFrames: output.droppedFrames,
    testPatternActive,
    audioMode: audioMode(testPatternActive, names.length),
    audioSource: names.length > 0 ? names.join(', ') : null,
    audioSourceCount: names.length,
    music: musicStatus(output),
    musicEnds: Object.fromEntries(output.musicEnds) as MusicEnds,
    microphone,
    audioFrames: output.audioFrames,
    audioMasterGain: output.audioMasterGain,
    audioMasterMuted: output.audioMasterMuted,
    audioPeak: output.audioPeak,
    audioBufferMs: Math.max(microphone.bufferMs, ...sources.map(({ buffer }) => Math.round(buffer.length / 384))),
    audioUnderruns: output.audioUnderruns + microphone.underflows,
    audioDroppedFrames: output.audioDroppedFrames + microphone.droppedBlocks,
    bufferMode: core.buffer.bufferMode,
    adaptiveBuffering: core.buffer.adaptiveBuffering,
    targetBufferMs: core.buffer.bufferMs,
    videoBufferMs: output.videoBufferMs,
    configuredAudioBufferMs: output.audioBufferMs,
    lastFrameAt: output.lastFrameAt,
    lastSentAt: output.lastSentAt,
    lastError: copy(output.lastError),
  };
}

/** The sender lives, and pictures come through it; or they leave as a stream. */
function goesOut({ senderReady, feeds }: EngineCore, { id, leftAt }: NdiOutput): boolean {
  return feeds.isStreamed(id) || (senderReady && clockNow() - leftAt < LONGEST_PAUSE_MS);
}

function audioMode(testPattern: boolean, sources: number): string {
  if (testPattern) return '48kHz stereo test pip (1kHz)';
  return sources > 0 ? `48kHz stereo media mix (${sources})` : '48kHz stereo silence';
}

const copy = <T extends object>(record: T | null): T | null => record && { ...record };
