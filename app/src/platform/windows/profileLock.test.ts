/*
 * Checks that freeProfile removes the lock whoever it names, and ends a process only if it is this
 * profile's browser. A Node process with the profile's path among its arguments plays the browser,
 * and its turn as owner comes last.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readdirSync, rmSync, symlinkSync } from 'node:fs';
import { hostname, tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { freeProfile } from './profileLock.ts';

test('a lock goes, together with a browser of this profile that hangs', {
  skip: process.platform === 'win32',
}, async (t) => {
  const profile = mkdtempSync(join(tmpdir(), 'torva-profile-'));
  // After -- Node leaves the option to the script, but it still shows in the command line that
  // freeProfile searches.
  const stayAlive = ['-e', 'setInterval(() => {}, 1000)', '--', `--user-data-dir=${profile}`];
  const browser = spawn(process.execPath, stayAlive);
  const ended = spawn(process.execPath, ['--version']);
  t.after(() => {
    browser.kill('SIGKILL');
    rmSync(profile, { recursive: true });
  });
  await Promise.all([once(browser, 'spawn'), once(ended, 'exit')]);
  // A stopped process cannot end by itself, but SIGKILL still reaches it.
  browser.kill('SIGSTOP');
  for (const [what, owner] of [
    ['another computer’s', 'another-computer-4711'],
    ['a process that has ended', `${hostname()}-${ended.pid}`],
    ['another program with its number', `${hostname()}-${process.pid}`],
    ['a browser of this profile', `${hostname()}-${browser.pid}`],
  ] as const) {
    // The browser must have outlived the owners tried before.
    assert.equal(browser.signalCode, null);
    symlinkSync(owner, join(profile, 'SingletonLock'));
    await freeProfile(profile, 200);
    assert.deepEqual(readdirSync(profile), [], what);
  }
  // The exit may already have been reported; waiting for it then would never finish.
  if (browser.signalCode === null) await once(browser, 'exit');
  assert.equal(browser.signalCode, 'SIGKILL');
});
