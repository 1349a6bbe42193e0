import { type ChildProcess, fork } from 'node:child_process';
import { closeSync, openSync } from 'node:fs';
import type { Socket } from 'node:net';
import { extname } from 'node:path';
import { fileURLToPath } from 'node:url';
import { ServiceError } from '../utils/errors.ts';
import type { HelperOptions } from './DesktopPlatform.ts';

/** The script is named by its source file and runs in the form that this file has. */
export function startHelper(script: URL, { env, pipes = 0 }: HelperOptions): ChildProcess {
  return fork(fileURLToPath(script).replace(/\.ts$/, extname(import.meta.filename)), {
    serialization: 'advanced',
    stdio: ['ignore', 'pipe', 'pipe', ...Array<'pipe'>(pipes).fill('pipe'), 'ipc'],
    env: { ...process.env, ...env },
    detached: true, // Ctrl-C in the terminal reaches the shell alone, which ends its helpers in order
  });
}

/** What one takes to begin, and some for whatever else opens files at that moment. */
const FILES_TO_BEGIN = 20;

/**
 * Refuses where hardly any more files can be opened. A helper that can't begin for that reason ends this process unless
 * somebody hears its error, and leaves files open that nothing can close.
 */
export function requireRoomForHelper(): void {
  const open: number[] = [];
  try {
    while (open.length < FILES_TO_BEGIN) open.push(openSync(import.meta.filename, 'r'));
  } catch (cause) {
    throw new ServiceError('This computer has too much to do. Try again soon.', { statusCode: 503, cause });
  } finally {
    for (const file of open) closeSync(file);
  }
}

/** One that keeps nobody from ending, and says nothing. */
export function startQuietHelper(script: URL, options: HelperOptions): ChildProcess {
  const helper = startHelper(script, options);
  helper.unref();
  helper.channel?.unref();
  for (const pipe of [helper.stdout, helper.stderr]) (pipe as Socket | null)?.resume().unref();
  return helper;
}
