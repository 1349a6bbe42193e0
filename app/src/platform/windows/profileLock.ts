import { execFile } from 'node:child_process';
import { readFile, readlink, rm } from 'node:fs/promises';
import { hostname } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { promisify } from 'node:util';

/** By then a browser whose desktop is gone has written what its pages had stored. */
const ENDING_MS = 5000;
const LOOK_MS = 50;

/**
 * A browser that was cut off leaves a lock with its computer's name and its process number. In a folder that has moved
 * to another computer, or once another program has that number, no browser would start. One that is still there lost
 * its desktop, and ends; if it hangs, it is ended, or the next one would share its profile.
 */
export async function freeProfile(profile: string, patience = ENDING_MS): Promise<void> {
  const lock = join(profile, 'SingletonLock');
  const owner = await readlink(lock).catch(() => null); // it ended in order
  if (owner === null) return;
  const latest = performance.now() + patience;
  let pid = await holder(profile, owner);
  while (pid && performance.now() < latest) {
    await pause(LOOK_MS);
    pid = await holder(profile, owner);
  }
  if (pid) kill(pid);
  await rm(lock, { force: true });
}

function kill(pid: number): void {
  try {
    process.kill(pid, 'SIGKILL');
  } catch {
    // it has just ended
  }
}

/** The browser of this profile that holds the lock; none when it has ended. */
async function holder(profile: string, owner: string): Promise<number | undefined> {
  const [, computer, pid] = /^(.*)-(\d+)$/s.exec(owner) ?? [];
  if (!pid || computer !== hostname()) return undefined;
  return (await commandLineOf(pid)).includes(`--user-data-dir=${profile}`) ? Number(pid) : undefined;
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
