/*
 * Runs real browser processes against two kinds of bad start. The first test leaves a foreign lock
 * in the profile and breaks one attach, then expects a working browser after all. The second puts
 * a script that never answers in the browser's place and expects the launch to fail with a
 * message.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { setImmediate } from 'node:timers/promises';
import { Browser } from '../browser/Browser.ts';
import { WindowBrowser } from './WindowBrowser.ts';

test('a browser that fails halfway, or once failed on another computer, makes room for another one', async (t) => {
  const profile = mkdtempSync(join(tmpdir(), 'torva-profile-'));
  symlinkSync('another-computer-4711', join(profile, 'SingletonLock'));
  const ignore = () => {};
  // The failed browser is closed before its exit is listened for, and close() forgets the running
  // one first, so onExit must stay silent in both cases.
  const events = { onExit: () => assert.fail('nobody has seen it'), onNote: ignore, onPopup: ignore };
  const windows = new WindowBrowser({ desktop: `windows-${process.pid}`, profile, headless: true, ...events });
  t.after(async () => {
    await windows.close();
    rmSync(profile, { recursive: true, maxRetries: 5 });
  });
  const attach = t.mock.method(Browser.prototype, 'attach');
  // Only the first call rejects; later ones reach the real method, so a retry can succeed.
  attach.mock.mockImplementationOnce(() => Promise.reject(new Error('The computer is busy')));
  await windows.start();
  assert.equal(await windows.control('chrome.windows.getAll().then(({ length }) => length)'), 0);
});

const unix = { skip: process.platform === 'win32', timeout: 60_000 };

test('a browser that hangs at its start is ended, and whoever waits for it goes on', unix, async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'torva-hangs-'));
  const program = join(folder, 'browser.sh');
  // With exec, sleep takes over the shell's process, so no child is left behind when that process
  // is killed.
  writeFileSync(program, '#!/bin/sh\nexec sleep 1000', { mode: 0o755 });
  const { TORVA_BROWSER = '' } = process.env;
  process.env.TORVA_BROWSER = program;
  t.after(() => {
    process.env.TORVA_BROWSER = TORVA_BROWSER;
    rmSync(folder, { recursive: true });
  });
  t.mock.timers.enable({ apis: ['setTimeout'] });
  let end = '';
  // Not awaited, because the launch can only give up while the loop below moves the clock.
  Browser.launch({ desktop: `hangs-${process.pid}`, headless: true }).catch(({ message }) => {
    end = message;
  });
  // setImmediate stays real, so each round lets actual input and output proceed before the mocked
  // timers jump ahead by a second.
  for (; !end; t.mock.timers.tick(1000)) await setImmediate();
  assert.equal(end, `${program} does not start`);
});
