import type { EventEmitter } from 'node:events';
import type { NdiMediaStartedEvent } from '../../shared/media.ts';
import type { NdiSource } from '../../shared/outputs.ts';
import type { DesktopPlatform } from '../platform/DesktopPlatform.ts';
import { type SerializedError, ServiceError, serializeError } from '../utils/errors.ts';
import { clockNow } from './clock.ts';
import type { NdiLiveInputFrame, NdiReceiverNotice } from './liveInput/receiverMessages.ts';
import { OutputFeeds } from './OutputFeeds.ts';
import { OUTPUT_IDS, type OutputId } from './outputIds.ts';
import { makeOutput, type NdiOutput } from './outputs.ts';
import type { EngineSettings, NdiLogger } from './settings.ts';
import { buildStatus, type NdiDiscoveryState, type NdiReceiverState, type NdiServiceStatus } from './status.ts';

/** What the engine needs of the desktop: pages painted out of sight, and processes for native code. */
export type EnginePlatform = Pick<DesktopPlatform, 'openPaintedPage' | 'startHelper'>;

export interface NdiDiagnostic {
  level: 'info' | 'warning' | 'error';
  area: string;
  code: string;
  title: string;
  message: string;
  suggestion?: string;
  details: Record<string, unknown>;
}

export interface NdiEvents {
  status: [NdiServiceStatus];
  'service-error': [{ scope: string; error: SerializedError }];
  diagnostic: [NdiDiagnostic];
  'receiver-status': [NdiReceiverState | (NdiReceiverNotice & { service: NdiReceiverState })];
  sources: [NdiSource[]];
  'receiver-frame': [NdiLiveInputFrame];
  'media-started': [NdiMediaStartedEvent];
}

const DIAGNOSTIC_INTERVAL_MS = 10_000;

/** What every concern of the engine shares: its outputs, its state and how it speaks to the outside. */
export class EngineCore {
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
  senderPid: number | null = null;
  buffer: Pick<EngineSettings, 'bufferMode' | 'adaptiveBuffering' | 'bufferMs'>;
  localAudioEnabled = false;
  eventLoopDelayP95Ms = 0;
  /** How many tracks have made way for others: each fades out under an id of its own. */
  retiredTracks = 0;
  sources: NdiSource[] = [];
  discovery: NdiDiscoveryState = { state: 'idle', lastRefreshAt: null, lastChangeAt: null, lastError: null };
  receiver: NdiReceiverState;
  private lastStatus = '';

  constructor(
    readonly settings: EngineSettings,
    readonly logger: NdiLogger,
    private readonly desktop: EnginePlatform | undefined,
    private readonly events: EventEmitter<NdiEvents>,
  ) {
    const { bufferMode, adaptiveBuffering, bufferMs } = settings;
    this.buffer = { bufferMode, adaptiveBuffering, bufferMs };
    this.feeds = new OutputFeeds(logger);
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
    this.outputs = Object.fromEntries(OUTPUT_IDS.map((id) => [id, makeOutput(id, settings, clockNow())])) as Record<
      OutputId,
      NdiOutput
    >;
  }

  get platform(): EnginePlatform {
    if (this.desktop) return this.desktop;
    throw new ServiceError('The NDI service requires the desktop main process', { code: 'NDI_DESKTOP_REQUIRED' });
  }

  get allOutputs(): NdiOutput[] {
    return Object.values(this.outputs);
  }

  /** A listener that fails is logged; the outputs go on. */
  emit<Name extends keyof NdiEvents>(name: Name, ...payload: NdiEvents[Name]): void {
    for (const listener of this.events.rawListeners(name)) {
      try {
        Reflect.apply(listener, this.events, payload);
      } catch (error) {
        this.logger.error?.(`[NDI] ${name} listener failed:`, error);
      }
    }
  }

  emitStatus(force = false): void {
    const status = buildStatus(this);
    const text = JSON.stringify(status);
    if (!force && text === this.lastStatus) return;
    this.lastStatus = text;
    this.emit('status', status);
  }

  reportError(scope: string, error: SerializedError): void {
    this.emit('service-error', { scope, error });
  }

  recordOutputError(output: NdiOutput, error: unknown, code: string): void {
    this.setOutputError(output, serializeError(error, code));
  }

  setOutputError(output: NdiOutput, error: SerializedError): void {
    output.lastError = error;
    this.reportError(output.id, error);
    this.emitStatus();
  }

  clearOutputError(output: NdiOutput, ...codes: string[]): void {
    if (!output.lastError || !codes.includes(output.lastError.code)) return;
    output.lastError = null;
    this.emitStatus();
  }

  diagnose(diagnostic: NdiDiagnostic): void {
    this.emit('diagnostic', diagnostic);
  }

  /** A finding that would repeat: one of its code every ten seconds for each output, with the processes it is about. */
  diagnoseRarely(output: NdiOutput, diagnostic: NdiDiagnostic): void {
    const now = clockNow();
    const last = output.diagnosedAt.get(diagnostic.code) ?? Number.NEGATIVE_INFINITY;
    if (now - last < DIAGNOSTIC_INTERVAL_MS) return;
    output.diagnosedAt.set(diagnostic.code, now);
    this.diagnose({ ...diagnostic, details: { ...diagnostic.details, ...this.processIds(output) } });
  }

  processIds(output: NdiOutput): { senderWorkerPid: number | null; renderProcessId: number | null } {
    return { senderWorkerPid: this.senderPid, renderProcessId: output.window?.pid ?? null };
  }
}
