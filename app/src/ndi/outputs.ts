import type { SoundEnd } from '../../shared/music.ts';
import type { PaintedPage } from '../platform/DesktopPlatform.ts';
import type { SerializedError } from '../utils/errors.ts';
import { clockNow } from './clock.ts';
import type { NdiMediaAudioSource, NdiMediaCommandEntry } from './media.ts';
import { isRenderOutput, type OutputId } from './outputIds.ts';
import { DEFAULT_SEND_PREBUFFER_MS } from './send-buffer.ts';
import type { EngineSettings } from './settings.ts';
import type { NdiMicrophoneInput } from './sound/microphones.ts';
import type { NdiTestPatternState } from './testPattern.ts';

const ROUTES: Record<OutputId, string> = {
  render1: '/1/{renderToken}',
  render2: '/2/{renderToken}',
  prompter: '/prompter',
  stageTimer: '/stage-timer',
};

/** Everything the engine knows about one output. Times named "…At" are on the engine's clock unless they are text. */
export interface NdiOutput {
  readonly id: OutputId;
  readonly route: string;
  readonly sourceName: string;
  readonly width: number;
  readonly height: number;
  /** The name that receivers see, once the sender has told it. */
  advertisedName: string | null;

  window: PaintedPage | null;
  restartTimer?: NodeJS.Timeout;
  active: boolean;
  renderReady: boolean;
  responsive: boolean;
  loops: Promise<void>[];
  lastError: SerializedError | null;

  /** Premultiplied BGRA as painted: replaced by every paint, never written into. */
  latestFrame: Buffer;
  latestFrameVersion: number;
  latestFrameAt: number;
  lastSentVersion: number;
  capturedFrames: number;
  sentFrames: number;
  droppedFrames: number;
  captureWorkMs: number;
  captureWorkEmaMs: number;
  captureWorkMaxMs: number;
  captureWorkMaxMsLastSecond: number;
  lastFrameAt: string | null;
  lastSentAt: string | null;
  /** When a picture last left it. */
  leftAt: number;

  maxFrameRate: number;
  adaptiveFrameRate: number;
  adaptiveOverloadSamples: number;
  adaptiveRecoverySamples: number;
  adaptiveReason: string | null;
  captureFrameRate: number;
  capturedFps: number;
  sentFps: number;
  rateSample: { at: number; capturedFrames: number; sentFrames: number; droppedFrames: number };
  lowCaptureSamples: number;

  videoBufferMs: number;
  audioBufferMs: number;

  /** 100 ns since the epoch at the engine's start: where picture and sound count from. */
  ndiTimecode: bigint;
  /** Positions in samples at 48 kHz. */
  ndiTimelineSamples: bigint;
  ndiAudioCursorSamples: bigint;
  audioSampleRemainder: number;
  nextAudioBlockAt?: number;

  audioFrames: number;
  audioLoopLagMs: number;
  audioLoopMaxLagMs: number;
  audioLoopMaxLagMsLastSecond: number;
  audioMasterGain: number;
  audioMasterMuted: boolean;
  /** The factors of the last block: of the master, and of each source in the mix. */
  heardMaster?: number;
  heardShare?: number;
  /** The last samples of sounds that were taken away: the next block leads them down to silence. */
  readonly brokenOff: number[][];
  /** Of the programme: a test tone that takes its place leads it down to silence. */
  lastSamples: number[];
  audioPeak: number;
  audioUnderruns: number;
  audioDroppedFrames: number;
  readonly microphones: Map<string, NdiMicrophoneInput>;
  testPattern?: NdiTestPatternState;

  readonly audioSources: Map<string, NdiMediaAudioSource>;
  /** How tracks ended, by their ids, since the last one began. */
  readonly musicEnds: Map<string, SoundEnd>;
  readonly mediaSourceIds: Set<string>;
  readonly mediaCommands: Map<string, NdiMediaCommandEntry>;
  readonly mediaEndTimers: Map<string, NodeJS.Timeout>;
  readonly naturallyEnded: Set<string>;
  /** When an item's sound was last started again. */
  readonly audioRestartAt: Map<string, number>;
  /** How long the page takes to show a clip's first picture, smoothed. */
  videoStartLatencyMs?: number;

  nativeUnpremultiply: boolean;
  connectedReceivers: number;
  lastReceiverAt: number | null;
  senderQueueDepth: number;
  senderQueuePeak: number;
  senderVideoPending: number;
  senderPrebufferMs: number;
  audioSenderQueueWaitMs: number;
  audioSenderQueueWaitMaxMs: number;
  audioSenderQueueWaitMaxMsLastSecond: number;
  audioSenderSendDurationMs: number;
  audioSenderSendMaxMs: number;
  audioSenderSendMaxMsLastSecond: number;
  videoSenderQueueWaitMs: number;
  videoSenderSendDurationMs: number;
  /** When each repeating diagnostic was last raised, by its code. */
  readonly diagnosedAt: Map<string, number>;
}

export function makeOutput(id: OutputId, settings: EngineSettings, now: number): NdiOutput {
  const render = isRenderOutput(id);
  const { width, height } = render ? settings : { width: settings.auxWidth, height: settings.auxHeight };
  const frameRate = render ? settings.programOutputFrameRate : settings.auxOutputFrameRate;
  return {
    id,
    route: ROUTES[id],
    sourceName: settings.sourceNames[id],
    width,
    height,
    advertisedName: null,
    window: null,
    active: false,
    renderReady: false,
    responsive: true,
    loops: [],
    lastError: null,
    latestFrame: Buffer.alloc(0),
    latestFrameVersion: 0,
    latestFrameAt: 0,
    lastSentVersion: 0,
    capturedFrames: 0,
    sentFrames: 0,
    droppedFrames: 0,
    captureWorkMs: 0,
    captureWorkEmaMs: 0,
    captureWorkMaxMs: 0,
    captureWorkMaxMsLastSecond: 0,
    lastFrameAt: null,
    lastSentAt: null,
    leftAt: Number.NEGATIVE_INFINITY,
    maxFrameRate: frameRate,
    adaptiveFrameRate: frameRate,
    adaptiveOverloadSamples: 0,
    adaptiveRecoverySamples: 0,
    adaptiveReason: null,
    captureFrameRate: 0,
    capturedFps: 0,
    sentFps: 0,
    rateSample: { at: now, capturedFrames: 0, sentFrames: 0, droppedFrames: 0 },
    lowCaptureSamples: 0,
    videoBufferMs: settings.bufferMs,
    audioBufferMs: settings.bufferMs,
    ndiTimecode: timecodeNow(),
    ndiTimelineSamples: 0n,
    ndiAudioCursorSamples: 0n,
    audioSampleRemainder: 0,
    audioFrames: 0,
    audioLoopLagMs: 0,
    audioLoopMaxLagMs: 0,
    audioLoopMaxLagMsLastSecond: 0,
    audioMasterGain: 1,
    audioMasterMuted: false,
    brokenOff: [],
    lastSamples: [],
    audioPeak: 0,
    audioUnderruns: 0,
    audioDroppedFrames: 0,
    microphones: new Map(),
    audioSources: new Map(),
    musicEnds: new Map(),
    mediaSourceIds: new Set(),
    mediaCommands: new Map(),
    mediaEndTimers: new Map(),
    naturallyEnded: new Set(),
    audioRestartAt: new Map(),
    nativeUnpremultiply: false,
    connectedReceivers: 0,
    lastReceiverAt: null,
    senderQueueDepth: 0,
    senderQueuePeak: 0,
    senderVideoPending: 0,
    senderPrebufferMs: DEFAULT_SEND_PREBUFFER_MS,
    audioSenderQueueWaitMs: 0,
    audioSenderQueueWaitMaxMs: 0,
    audioSenderQueueWaitMaxMsLastSecond: 0,
    audioSenderSendDurationMs: 0,
    audioSenderSendMaxMs: 0,
    audioSenderSendMaxMsLastSecond: 0,
    videoSenderQueueWaitMs: 0,
    videoSenderSendDurationMs: 0,
    diagnosedAt: new Map(),
  };
}

/** Picture and sound begin again at zero; what was counted and set before stays. */
export function resetTimeline(output: NdiOutput): void {
  output.ndiTimecode = timecodeNow();
  output.ndiTimelineSamples = 0n;
  output.ndiAudioCursorSamples = 0n;
  output.audioSampleRemainder = 0;
  output.brokenOff.length = 0;
  output.lastSamples = [];
  output.nextAudioBlockAt = undefined;
}

/** Of what the sound missed while the computer stood still it makes up for so much; the rest is left out. */
export const MOST_MADE_UP_MS = 4000;

/** Which sample belongs to a moment of the engine's clock. Blocks are made ahead, so the cursor alone doesn't say. */
export function soundPositionAt(output: NdiOutput, moment: number): bigint {
  const ahead = Math.min(MOST_MADE_UP_MS, moment - (output.nextAudioBlockAt ?? clockNow()));
  return output.ndiAudioCursorSamples + BigInt(Math.round(ahead * 48));
}

/** The 100 ns timecode of a position on the output's timeline. */
export const timecodeAt = (output: NdiOutput, samples: bigint): bigint =>
  output.ndiTimecode + (samples * 10_000_000n) / 48_000n;

const timecodeNow = () => BigInt(Date.now()) * 10_000n;
