import { type ChildProcess, fork } from 'node:child_process';
import type { Socket } from 'node:net';
import { extname } from 'node:path';
import { fileURLToPath } from 'node:url';
import { refusal } from '../utils/errors.ts';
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

/** Without it, one that couldn't begin, as no more files can be opened, ends this process a moment later. */
export function requireBegun(helper: ChildProcess): ChildProcess {
  helper.on('error', () => {});
  if (helper.connected) return helper;
  throw refusal('This computer has too much to do. Try again soon.', 503);
}

/** One that keeps nobody from ending, and says nothing. */
export function startQuietHelper(script: URL, options: HelperOptions): ChildProcess {
  const helper = startHelper(script, options);
  helper.unref();
  helper.channel?.unref();
  for (const pipe of [helper.stdout, helper.stderr]) (pipe as Socket | null)?.resume().unref();
  return helper;
}
