import type { ChildProcess } from 'node:child_process';
import { codeOf, ServiceError } from '../../utils/errors.ts';
import type { EngineCore } from '../EngineCore.ts';
import { endHelper, logHelperOutput, postTo } from '../helpers.ts';
import type { NdiReceiverConfig, ReceiverCommand, ReceiverReport } from './receiverMessages.ts';

export const READY_TIMEOUT_MS = 10_000;
/** One that isn't ready by then never will be, and as long as it lives no other is started. */
const GIVEN_UP_MS = 20_000;

interface Listeners {
  report(process: ReceiverProcess, report: ReceiverReport): void;
  exit(process: ReceiverProcess, code: number | null): void;
}

const coded = (message: string, code: string) => new ServiceError(message, { code });

/** One run of the receiver process. */
export class ReceiverProcess {
  readonly child: ChildProcess;
  stopping = false;
  /** Settles when the process receives, fails when that takes too long. */
  readonly ready: Promise<void>;
  private settle: (error?: unknown) => void = () => {};
  private readonly patience: NodeJS.Timeout;

  constructor(core: EngineCore, config: NdiReceiverConfig, listeners: Listeners) {
    const script = new URL('./receiver-worker.ts', import.meta.url);
    this.child = core.platform.startHelper(script, { name: 'Torva NDI Receiver' });
    this.ready = this.readiness();
    this.patience = setTimeout(() => this.child.kill('SIGKILL'), GIVEN_UP_MS).unref();
    logHelperOutput(this.child, '[NDI receiver]', core.logger);
    this.child.on('message', (message) => listeners.report(this, message as ReceiverReport));
    this.child.on('error', (error) =>
      this.failed(codeOf(error) ? error : coded(error.message, 'NDI_RECEIVER_FORK_FAILED')),
    );
    this.child.on('exit', (code) => {
      this.failed(coded(`NDI receiver process exited before ready (code ${code})`, 'NDI_RECEIVER_EARLY_EXIT'));
      clearTimeout(this.patience);
      listeners.exit(this, code);
    });
    this.post({ type: 'start', config: { ...config, modulePath: core.settings.ndiModuleName } });
  }

  private readiness(): Promise<void> {
    return new Promise((resolve, reject) => {
      const tooLate = () =>
        this.failed(coded('Timed out while starting the NDI receiver', 'NDI_RECEIVER_READY_TIMEOUT'));
      const timer = setTimeout(tooLate, READY_TIMEOUT_MS).unref();
      this.settle = (error) => {
        clearTimeout(timer);
        if (error) reject(error);
        else resolve();
      };
    });
  }

  becameReady(): void {
    clearTimeout(this.patience);
    this.settle();
  }

  failed(error: unknown): void {
    this.settle(error);
  }

  post(command: ReceiverCommand): void {
    postTo(this.child, command);
  }

  end(): Promise<void> {
    this.stopping = true;
    return endHelper(this.child);
  }
}
