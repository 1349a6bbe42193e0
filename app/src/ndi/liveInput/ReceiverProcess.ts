/*
 * Starts the receiver worker as a helper and hands it its configuration at once. Reports and the
 * exit go to the listeners together with the instance, so that an owner can tell one run from
 * another. The class doesn't look into the reports itself: whoever listens has to call becameReady
 * or failed.
 */
import type { ChildProcess } from 'node:child_process';
import type { EngineCore } from '../EngineCore.ts';
import { endHelper, logHelperOutput, postTo, type Start, watchStart } from '../helpers.ts';
import type { NdiReceiverConfig, ReceiverCommand, ReceiverReport } from './receiverMessages.ts';

export const READY_TIMEOUT_MS = 10_000;
/** One that isn't ready by then never will be, and as long as it lives no other is started. */
const GIVEN_UP_MS = 20_000;

interface Listeners {
  report(process: ReceiverProcess, report: ReceiverReport): void;
  exit(process: ReceiverProcess, code: number | null): void;
}

/** One run of the receiver process. */
export class ReceiverProcess {
  readonly child: ChildProcess;
  stopping = false;
  private readonly start: Start;
  private readonly patience: NodeJS.Timeout;

  constructor(core: EngineCore, config: NdiReceiverConfig, listeners: Listeners) {
    const script = new URL('./receiver-worker.ts', import.meta.url);
    this.child = core.platform.startHelper(script, { name: 'Torva NDI Receiver' });
    this.start = watchStart(this.child, { name: 'the NDI receiver', code: 'NDI_RECEIVER', patience: READY_TIMEOUT_MS });
    // Only becameReady or the exit clears this timer, so a process that failed is still killed
    // after 20 seconds. Being unref'd, it doesn't keep the engine alive.
    this.patience = setTimeout(() => this.child.kill('SIGKILL'), GIVEN_UP_MS).unref();
    logHelperOutput(this.child, '[NDI receiver]', core.logger);
    this.child.on('message', (message) => listeners.report(this, message as ReceiverReport));
    this.child.on('exit', (code) => {
      clearTimeout(this.patience);
      listeners.exit(this, code);
    });
    // modulePath comes last, so the engine's setting replaces one in the config.
    this.post({ type: 'start', config: { ...config, modulePath: core.settings.ndiModuleName } });
  }

  /** Settles when the process receives, fails when that takes too long. */
  get ready(): Promise<void> {
    return this.start.ready;
  }

  becameReady(): void {
    clearTimeout(this.patience);
    this.start.settle();
  }

  failed(error: unknown): void {
    this.start.settle(error);
  }

  post(command: ReceiverCommand): void {
    postTo(this.child, command);
  }

  end(): Promise<void> {
    // Set before the end begins, so that the exit listener already sees it.
    this.stopping = true;
    return endHelper(this.child);
  }
}
