/*
 * Keeps the data that the engine's parts share, in one object that `EngineCore` extends with its
 * events and error reports. The constructor builds all of it from the settings: the buffer values,
 * the feeds, an idle receiver and one output for each id. Most fields are open to change from
 * outside, and nothing here announces a change; `emitStatus` of the subclass does that when it is
 * called.
 */
import type { NdiReceiverStatus, NdiSource } from '../../shared/outputs.ts';
import type { SerializedError } from '../utils/errors.ts';
import { OutputFeeds } from './OutputFeeds.ts';
import { OUTPUT_IDS, type OutputId } from './outputIds.ts';
import { NdiOutput } from './outputs.ts';
import type { EngineSettings, NdiLogger } from './settings.ts';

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

/** What the engine knows: its outputs, what runs, and what it found in the network. */
export class EngineState {
  readonly outputs: Record<OutputId, NdiOutput>;
  readonly feeds: OutputFeeds;
  /** The page server and account of the current run. */
  session: { serverBaseUrl: string; renderToken: string } | null = null;
  started = false;
  starting = false;
  stopping = false;
  startupError: SerializedError | null = null;
  ndiVersion: string | null = null;
  /** A sender process is ready to take frames. */
  senderReady = false;
  /**
   * `processIds` copies this into findings, where null stands for no known sender.
   */
  senderPid: number | null = null;
  /**
   * A copy of three settings, so it can be changed while `settings` stays as it was given.
   */
  buffer: Pick<EngineSettings, 'bufferMode' | 'adaptiveBuffering' | 'bufferMs'>;
  localAudioEnabled = false;
  eventLoopDelayP95Ms = 0;
  sources: NdiSource[] = [];
  discovery: NdiDiscoveryState = { state: 'idle', lastRefreshAt: null, lastChangeAt: null, lastError: null };
  receiver: NdiReceiverState;

  constructor(
    readonly settings: EngineSettings,
    readonly logger: NdiLogger,
  ) {
    const { bufferMode, adaptiveBuffering, bufferMs } = settings;
    this.buffer = { bufferMode, adaptiveBuffering, bufferMs };
    this.feeds = new OutputFeeds(logger);
    // Counts begin at zero and times at null; the buffer target alone comes from the settings.
    this.receiver = {
      state: 'idle',
      source: null,
      pid: null,
      frames: 0,
      droppedFrames: 0,
      targetBufferMs: bufferMs,
      videoQueueFrames: 0,
      videoUnderruns: 0,
      presentationLatencyMs: 0,
      restarts: 0,
      lastFrameAt: null,
      message: null,
      lastError: null,
    };
    const outputs = OUTPUT_IDS.map((id) => [id, new NdiOutput(id, settings)]);
    // `Object.fromEntries` forgets which keys it was given. The cast holds as long as `OUTPUT_IDS`
    // lists each `OutputId`.
    this.outputs = Object.fromEntries(outputs) as Record<OutputId, NdiOutput>;
  }

  get allOutputs(): NdiOutput[] {
    // Names such as `render1` keep the order in which they were added, so the outputs come in the
    // order of `OUTPUT_IDS`.
    return Object.values(this.outputs);
  }
}
