import type { ChildProcess } from 'node:child_process';
import { createInterface } from 'node:readline';
import type { Readable } from 'node:stream';
import { codeOf, ServiceError } from '../utils/errors.ts';
import type { NdiLogger } from './settings.ts';

/**
 * The C library of Linux gives every large block back to the system, and getting 8 MB anew takes longer than
 * filling it. Processes that handle full pictures keep their memory.
 */
export const PICTURE_MEMORY: NodeJS.ProcessEnv =
  process.platform === 'linux' ? { MALLOC_MMAP_THRESHOLD_: '33554432', MALLOC_TRIM_THRESHOLD_: '4000000000' } : {};

/**
 * The same for the process that runs already: the C library keeps twice as much as the largest block it ever got
 * back, up to 32 MB. This one is given back unused.
 */
export function keepPictureMemory(): void {
  if (process.platform === 'linux') Buffer.allocUnsafeSlow(32 * 1024 * 1024 - 65_536);
}

export interface Start {
  /** Settles when the process can be used, fails when it never will. */
  ready: Promise<void>;
  /** The process itself has told; only the first word counts. */
  settle: (error?: unknown) => void;
}

/** Waits until a helper says that it is ready, ends, or has had enough time. Its error codes begin with `code`. */
export function watchStart(
  child: ChildProcess,
  { name, code, patience }: { name: string; code: string; patience: number },
): Start {
  const coded = (message: string, reason: string) => new ServiceError(message, { code: `${code}_${reason}` });
  let settle: Start['settle'] = () => {};
  const ready = new Promise<void>((resolve, reject) => {
    const tooLate = () => settle(coded(`Timed out while starting ${name}`, 'READY_TIMEOUT'));
    const timer = setTimeout(tooLate, patience).unref();
    settle = (error) => {
      clearTimeout(timer);
      if (error) reject(error);
      else resolve();
    };
  });
  ready.catch(() => {}); // whoever started it hears of it when he waits
  child.on('error', (error) => settle(codeOf(error) ? error : coded(error.message, 'FORK_FAILED')));
  child.on('exit', (exit) =>
    settle(coded(`${name.replace('the ', '')} process exited before ready (code ${exit})`, 'EARLY_EXIT')),
  );
  return { ready, settle };
}

const STOP_MS = 750;
const KILL_MS = 250;

const hasExited = (child: ChildProcess) => child.exitCode !== null || child.signalCode !== null;

export function postTo<Message extends object>(
  child: ChildProcess | undefined,
  message: Message,
  written = () => {},
): void {
  // what can't be delivered any more is answered by the process's exit
  if (child?.connected) child.send(message, written);
}

export function logHelperOutput(child: ChildProcess, name: string, logger: NdiLogger): void {
  const follow = (output: Readable | null, level: 'debug' | 'warn') => {
    if (!output) return;
    createInterface({ input: output }).on('line', (line) => {
      if (line.trim()) logger[level]?.(`${name} ${line.trimEnd()}`);
    });
  };
  follow(child.stdout, 'debug');
  follow(child.stderr, 'warn');
}

/** Asks a helper to end, and ends it when it doesn't. */
export async function endHelper(child: ChildProcess, patience = STOP_MS): Promise<void> {
  postTo(child, { type: 'stop' });
  if (await exitsWithin(child, patience)) return;
  child.kill('SIGKILL');
  await exitsWithin(child, KILL_MS);
}

function exitsWithin(child: ChildProcess, milliseconds: number): Promise<boolean> {
  if (hasExited(child)) return Promise.resolve(true);
  return new Promise((resolve) => {
    const exited = () => {
      clearTimeout(timer);
      resolve(true);
    };
    const timer = setTimeout(() => {
      child.off('exit', exited);
      resolve(false);
    }, milliseconds);
    child.once('exit', exited);
  });
}
