import assert from 'node:assert/strict';
import { EventEmitter } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import type { Browser } from './Browser.ts';
import { openExtension } from './extension.ts';

test('an extension whose worker ended before it answered is loaded again', async (t) => {
  const profile = mkdtempSync(join(tmpdir(), 'torva-profile-'));
  const browserRuns = setInterval(() => {}, 1000);
  t.after(() => {
    clearInterval(browserRuns);
    rmSync(profile, { recursive: true });
  });
  const session = new EventEmitter();
  let loaded = 0;
  const send = async () => {
    const targetInfo = { targetId: String(++loaded), type: 'service_worker', url: 'chrome-extension://control' };
    session.emit('Target.targetCreated', { targetInfo });
  };
  const answers = (id: string) => (id === '1' ? new Promise(() => {}) : { result: { value: 'object' } });
  const attach = async (id: string) => ({ session: { id, send: async () => answers(id) } });
  const browser = { profile, session: Object.assign(session, { send }), attach } as unknown as Browser;
  assert.equal(((await openExtension(browser, [])) as unknown as { id: string }).id, '2');
});
