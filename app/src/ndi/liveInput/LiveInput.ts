import type { NdiSource } from '../../../shared/outputs.ts';
import { type SerializedError, ServiceError, serializeError } from '../../utils/errors.ts';
import { asText, isNothing } from '../../utils/looseValues.ts';
import { SerialQueue } from '../../utils/turns/SerialQueue.ts';
import { assertRunning, type Discovery } from '../discovery/Discovery.ts';
import type { EngineCore } from '../EngineCore.ts';
import type { NdiReceiverState } from '../EngineState.ts';
import { wholeNumber } from '../settings.ts';
import { copyOfReceiver } from '../status.ts';
import { normalizeBufferMode } from './jitter-buffer.ts';
import { ReceiverProcess } from './ReceiverProcess.ts';
import type { NdiReceiverConfig, NdiReceiverNotice, ReceiverReport } from './receiverMessages.ts';

const RESTART_MS = 500;
const LONGEST_RESTART_MS = 5000;

export interface LiveInputOptions {
  source?: unknown;
  sourceName?: unknown;
  colorFormat?: unknown;
  bandwidth?: unknown;
  allowVideoFields?: unknown;
  maxFrameRate?: unknown;
  receiverName?: unknown;
  manualAcknowledge?: unknown;
  bufferMode?: unknown;
  adaptiveBuffering?: boolean;
}

/** Receives one source of the network for the controller, through a process that may fail and comes back. */
export class LiveInput {
  private process: ReceiverProcess | null = null;
  /** What is to be received; null while nobody wants to see anything. */
  private desired: NdiReceiverConfig | null = null;
  private restartTimer?: NodeJS.Timeout;
  private readonly operations = new SerialQueue<'receiver'>();

  constructor(
    private readonly core: EngineCore,
    private readonly discovery: Discovery,
  ) {}

  start(options: LiveInputOptions): Promise<NdiReceiverState> {
    return this.operations.run('receiver', async () => {
      if (this.core.stopping) throw new ServiceError('NDI service is stopping', { code: 'NDI_SERVICE_STOPPING' });
      assertRunning(this.core);
      const source = this.discovery.resolve(options.source ?? options.sourceName);
      await this.end();
      return this.begin(receiverConfig(options, source, this.core.buffer));
    });
  }

  stop(): Promise<NdiReceiverState> {
    return this.operations.run('receiver', () => this.end());
  }

  /** Goes on with the same source under the buffer settings of now. */
  restart(): void {
    if (!this.desired) return;
    void this.operations.run('receiver', async () => {
      const before = this.desired;
      if (!before) return;
      await this.end();
      const { bufferMode, adaptiveBuffering } = this.core.buffer;
      this.desired = { ...before, bufferMode, adaptiveBuffering };
      this.core.receiver.source = { ...before.source };
      await this.launch(this.desired, true).catch((error) => {
        this.core.reportError('receiver-buffer', serializeError(error, 'NDI_BUFFER_RESTART_FAILED'));
        this.restartFailed(error);
      });
    });
  }

  /** The way is free for the next picture. */
  acknowledge(sequence: unknown): boolean {
    if (!Number.isInteger(sequence) || !this.process?.child.connected) return false;
    this.process.post({ type: 'ack-video', sequence: sequence as number });
    return true;
  }

  private async begin(config: NdiReceiverConfig): Promise<NdiReceiverState> {
    const fresh = { pid: null, frames: 0, droppedFrames: 0, restarts: 0, lastFrameAt: null, message: null };
    this.core.assertDesktop();
    this.desired = config;
    this.change({ ...fresh, state: 'starting', source: { ...config.source }, lastError: null });
    try {
      await this.launch(config, false);
      return copyOfReceiver(this.core);
    } catch (error) {
      this.forget();
      await this.terminate();
      this.change({ state: 'error', lastError: serializeError(error, 'NDI_RECEIVER_START_FAILED') });
      throw error;
    }
  }

  private async end(): Promise<NdiReceiverState> {
    this.forget();
    await this.terminate();
    this.change({ state: 'idle', source: null, pid: null, message: null });
    return copyOfReceiver(this.core);
  }

  private forget(): void {
    this.desired = null;
    clearTimeout(this.restartTimer);
    this.restartTimer = undefined;
  }

  private async terminate(): Promise<void> {
    const { process } = this;
    await process?.end();
    if (this.process === process) this.process = null;
  }

  private async launch(config: NdiReceiverConfig, isRestart: boolean): Promise<void> {
    if (!this.desired || this.core.stopping) return;
    const process = new ReceiverProcess(this.core, config, {
      report: (from, report) => {
        if (from === this.process && !from.stopping) this.take(from, report);
      },
      exit: (from, code) => this.exited(from, code),
    });
    this.process = process;
    const { restarts } = this.core.receiver;
    this.change({
      state: isRestart ? 'reconnecting' : 'starting',
      pid: process.child.pid ?? null,
      restarts: isRestart ? restarts + 1 : restarts,
    });
    await process.ready;
  }

  private take(process: ReceiverProcess, report: ReceiverReport): void {
    const { core } = this;
    if (report.type === 'ready') {
      process.becameReady();
      this.change({ state: 'active', message: null, lastError: null });
    } else if (report.type === 'video') {
      core.receiver.frames += 1;
      core.receiver.droppedFrames = report.droppedFrames;
      core.receiver.lastFrameAt = new Date().toISOString();
      if (core.receiver.state !== 'active') this.change({ state: 'active', message: null, lastError: null });
      core.emit('receiver-frame', report.frame);
      if (!this.desired?.manualAcknowledge) setImmediate(() => this.acknowledge(report.frame.sequence));
    } else if (report.type === 'statistics') {
      const { droppedFrames, targetBufferMs, videoQueueFrames, videoUnderruns, presentationLatencyMs } = report;
      this.change({ droppedFrames, targetBufferMs, videoQueueFrames, videoUnderruns, presentationLatencyMs });
    } else if (report.type === 'status') {
      this.change({ state: report.status.state, message: report.status.message ?? null }, report.status);
    } else if (report.type === 'fatal') {
      this.failed(process, report.error);
    }
  }

  private failed(process: ReceiverProcess, error: SerializedError): void {
    process.failed(new ServiceError(error.message, { code: error.code }));
    this.core.reportError('receiver', error);
    this.change({ state: 'error', lastError: error });
  }

  private exited(process: ReceiverProcess, code: number | null): void {
    if (this.process !== process) return;
    this.process = null;
    this.core.receiver.pid = null;
    // whoever stops it tells the rest
    if (process.stopping || !this.desired || this.core.stopping) return;
    const message = `NDI receiver process exited with code ${code}`;
    const lastError = this.core.receiver.lastError ?? { code: 'NDI_RECEIVER_EXITED', message };
    this.change({ state: 'reconnecting', lastError });
    this.scheduleRestart();
  }

  /** Again and again, after 1, 2, 4 and then every 5 seconds. */
  private scheduleRestart(): void {
    if (this.restartTimer || !this.desired || this.core.stopping) return;
    const wait = Math.min(LONGEST_RESTART_MS, RESTART_MS * 2 ** Math.min(this.core.receiver.restarts + 1, 4));
    this.restartTimer = setTimeout(() => {
      this.restartTimer = undefined;
      void this.tryAgain();
    }, wait).unref();
  }

  /** By its name alone: a source that comes back may have another address. */
  private async tryAgain(): Promise<void> {
    if (!this.desired || this.process || this.core.stopping) return;
    let config = this.desired;
    try {
      config = { ...config, source: this.discovery.resolve(config.source.name) };
      this.desired = config;
      this.core.receiver.source = { ...config.source };
      await this.launch(config, true);
    } catch (error) {
      // who stopped it, or chose another source, doesn't wait for this one
      if (this.desired === config) this.restartFailed(error);
    }
  }

  private restartFailed(error: unknown): void {
    this.change({ state: 'reconnecting', lastError: serializeError(error, 'NDI_RECEIVER_RESTART_FAILED') });
    this.scheduleRestart();
  }

  private change(change: Partial<NdiReceiverState>, notice?: NdiReceiverNotice): void {
    Object.assign(this.core.receiver, change);
    const state = copyOfReceiver(this.core);
    this.core.emit('receiver-status', notice ? { ...notice, service: state } : state);
    this.core.emitStatus();
  }
}

function receiverConfig(options: LiveInputOptions, source: NdiSource, buffer: EngineCore['buffer']): NdiReceiverConfig {
  return {
    source,
    colorFormat: options.colorFormat ?? 'rgba',
    bandwidth: options.bandwidth ?? 'lowest',
    allowVideoFields: options.allowVideoFields === true,
    maxFrameRate: wholeNumber(options.maxFrameRate, 1, 60, 30),
    receiverName: isNothing(options.receiverName) ? 'Torva NDI Live Input' : asText(options.receiverName).slice(0, 256),
    manualAcknowledge: options.manualAcknowledge === true,
    bufferMode: normalizeBufferMode(options.bufferMode ?? buffer.bufferMode),
    adaptiveBuffering: options.adaptiveBuffering ?? buffer.adaptiveBuffering,
  };
}
