/*
 * Runs the hosted service as a child process and keeps it running until the app quits. Starting
 * yields a promise of the service's first announcement, which everyone who needs the service
 * shares. A service that dies after it was ready is started again at once, with a new promise; one
 * that fails before that stays down until somebody asks again.
 */
import type { ChildProcess } from 'node:child_process';
import { join } from 'node:path';
import { config } from '../../config/index.ts';
import { endHelper, logHelperOutput } from '../../ndi/helpers.ts';
import type { DesktopPlatform } from '../../platform/DesktopPlatform.ts';
import { messageOf } from '../../utils/errors.ts';
import { appendMainLog, logMainError, logMainWarn } from '../mainLog.ts';
import type { OwnServiceMessage, OwnServiceReady } from './messages.ts';

const SETTINGS: NodeJS.ProcessEnv = {
  TORVA_DESKTOP: 'false',
  TORVA_OWN_SERVICE: 'true',
  TORVA_HOSTED_DATA: join(config.paths.data, 'hosted'),
  DATABASE_PATH: '',
  COOKIE_DOMAIN: '',
};

/** The hosted service on this computer, for an operator who has none elsewhere. It comes back when it dies. */
export class OwnService {
  private child!: ChildProcess;
  /**
   * Replaced at every start, so ask ready() each time instead of keeping the promise.
   */
  private state!: Promise<OwnServiceReady>;
  private failed = false;
  private stopping = false;

  constructor(private readonly platform: Pick<DesktopPlatform, 'startHelper' | 'app'>) {
    platform.app.once('will-quit', () => void this.stop());
    this.start();
  }

  /** Settles when the service answers, fails when it can't start; whoever asks then has it tried again. */
  ready(): Promise<OwnServiceReady> {
    if (this.failed) this.start();
    return this.state;
  }

  async stop(): Promise<void> {
    // Set before the child is ended, or its exit would be taken for a crash and start a new one.
    this.stopping = true;
    await endHelper(this.child);
  }

  private start(): void {
    this.failed = false;
    this.state = this.launch();
    // Marks the failure for the next ready() and keeps the rejection from going unhandled. Those
    // who hold the promise still get the error.
    this.state.catch((error) => {
      this.failed = true;
      if (!this.stopping) logMainError(`[Desktop] No Torva service on this computer: ${messageOf(error)}`);
    });
  }

  private async launch(): Promise<OwnServiceReady> {
    const script = new URL('./service-process.ts', import.meta.url);
    const child = this.platform.startHelper(script, { name: 'Torva service', env: SETTINGS });
    // Assigned before the first await, so stop() has a child to end even while the service is
    // starting.
    this.child = child;
    logHelperOutput(child, '[Hosted]', {
      debug: (line) => appendMainLog('INFO', line),
      warn: (line) => appendMainLog('WARN', line),
    });
    const ready = await announcement(child);
    // Added only after the announcement: an earlier exit rejects the launch instead, which avoids
    // an endless loop of restarts for a service that can't start.
    child.once('exit', (exitCode, signal) => {
      if (this.stopping) return;
      logMainWarn('[Desktop] The Torva service on this computer ended and is started again', { exitCode, signal });
      this.start();
    });
    return ready;
  }
}

/**
 * The first event decides. An exit after ready calls reject as well, but a settled promise ignores
 * it.
 */
function announcement(child: ChildProcess): Promise<OwnServiceReady> {
  return new Promise((resolve, reject) => {
    child.on('message', (message: OwnServiceMessage) => {
      if (message.type === 'ready') resolve(message);
      else reject(new Error(message.error.message));
    });
    child.once('error', reject);
    child.once('exit', (exitCode, signal) => reject(new Error(`it ended with ${signal ?? exitCode}`)));
  });
}
