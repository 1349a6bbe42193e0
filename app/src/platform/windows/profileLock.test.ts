import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readdirSync, rmSync, symlinkSync } from 'node:fs';
import { hostname, tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { removeAbandonedLock } from './profileLock.ts';

test('a lock goes unless a browser of this profile holds it', { skip: process.platform === 'win32' }, async (t) => {
  const profile = mkdtempSync(join(tmpdir(), 'torva-profile-'));
  const stayAlive = ['-e', 'setInterval(() => {}, 1000)', '--', `--user-data-dir=${profile}`];
  const browser = spawn(process.execPath, stayAlive);
  t.after(() => {
    browser.kill();
    rmSync(profile, { recursive: true });
  });
  await once(browser, 'spawn');
  const ended = spawn(process.execPath, ['--version']);
  await once(ended, 'exit');
  for (const [what, owner, left] of [
    ['another computer’s', 'another-computer-4711', []],
    ['a process that has ended', `${hostname()}-${ended.pid}`, []],
    ['another program with its number', `${hostname()}-${process.pid}`, []],
    ['a browser of this profile', `${hostname()}-${browser.pid}`, ['SingletonLock']],
  ] as const) {
    symlinkSync(owner, join(profile, 'SingletonLock'));
    await removeAbandonedLock(profile);
    assert.deepEqual(readdirSync(profile), left, what);
  }
});
