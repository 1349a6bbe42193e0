import { execFile } from 'node:child_process';
import { readFile, readlink, rm } from 'node:fs/promises';
import { hostname } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';

/**
 * A browser that was cut off leaves a lock with its computer's name and its process number. In a folder that has moved
 * to another computer, or once another program has that number, no browser would start.
 */
export async function removeAbandonedLock(profile: string): Promise<void> {
  const lock = join(profile, 'SingletonLock');
  const owner = await readlink(lock).catch(() => null); // it ended in order
  if (owner !== null && !(await isHeld(profile, owner))) await rm(lock, { force: true });
}

async function isHeld(profile: string, owner: string): Promise<boolean> {
  const [, computer, pid] = /^(.*)-(\d+)$/s.exec(owner) ?? [];
  if (!pid || computer !== hostname()) return false;
  return (await commandLineOf(pid)).includes(`--user-data-dir=${profile}`);
}

/** Empty once it has ended. */
function commandLineOf(pid: string): Promise<string> {
  // to start a program there holds up the outputs
  const told =
    process.platform === 'linux'
      ? readFile(`/proc/${pid}/cmdline`, 'utf8')
      : promisify(execFile)('ps', ['-ww', '-o', 'command=', '-p', pid]).then(({ stdout }) => stdout);
  return told.catch(() => '');
}
