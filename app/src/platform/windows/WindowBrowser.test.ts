import assert from 'node:assert/strict';
import { mkdtempSync, rmSync, symlinkSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { Browser } from '../browser/Browser.ts';
import { WindowBrowser } from './WindowBrowser.ts';

test('a browser that fails halfway, or once failed on another computer, makes room for another one', async (t) => {
  const profile = mkdtempSync(join(tmpdir(), 'torva-profile-'));
  symlinkSync('another-computer-4711', join(profile, 'SingletonLock'));
  const ignore = () => {};
  const events = { onExit: () => assert.fail('nobody has seen it'), onNote: ignore, onPopup: ignore };
  const windows = new WindowBrowser({ desktop: `windows-${process.pid}`, profile, headless: true, ...events });
  t.after(async () => {
    await windows.close();
    rmSync(profile, { recursive: true, maxRetries: 5 });
  });
  const attach = t.mock.method(Browser.prototype, 'attach');
  attach.mock.mockImplementationOnce(() => Promise.reject(new Error('The computer is busy')));
  await windows.start();
  assert.equal(await windows.control('chrome.windows.getAll().then(({ length }) => length)'), 0);
});
