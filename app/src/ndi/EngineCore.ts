import type { EventEmitter } from 'node:events';
import type { NdiMediaStartedEvent } from '../../shared/media.ts';
import type { NdiSource } from '../../shared/outputs.ts';
import type { DesktopPlatform } from '../platform/DesktopPlatform.ts';
import { coded, type SerializedError, serializeError } from '../utils/errors.ts';
import { clockNow } from './clock.ts';
import { EngineState, type NdiReceiverState } from './EngineState.ts';
import type { NdiLiveInputFrame, NdiReceiverNotice } from './liveInput/receiverMessages.ts';
import type { NdiOutput } from './outputs.ts';
import type { EngineSettings, NdiLogger } from './settings.ts';
import { buildStatus, type NdiServiceStatus } from './status.ts';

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

/** What every concern of the engine shares: its state, and how it speaks to the outside. */
export class EngineCore extends EngineState {
  /** How many tracks have made way for others: each fades out under an id of its own. */
  retiredTracks = 0;
  private lastStatus = '';

  constructor(
    settings: EngineSettings,
    logger: NdiLogger,
    private readonly desktop: EnginePlatform | undefined,
    private readonly events: EventEmitter<NdiEvents>,
  ) {
    super(settings, logger);
  }

  get platform(): EnginePlatform {
    this.assertDesktop();
    return this.desktop!;
  }

  /** Only a desktop can paint outputs and start helper processes. */
  assertDesktop(): void {
    if (!this.desktop) throw coded('The NDI service requires the desktop main process', 'NDI_DESKTOP_REQUIRED');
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

  /** Only errors of these codes; any error when none is named. */
  clearOutputError(output: NdiOutput, ...codes: string[]): void {
    if (!output.lastError || (codes.length > 0 && !codes.includes(output.lastError.code))) return;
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
