/*
 * Checks that `openExtension` keeps trying until its third load, with an event emitter in place of
 * the browser. The first load brings no worker, the second a worker that never answers, the third
 * one that does.
 */
import assert from 'node:assert/strict';
import { EventEmitter } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import type { Browser } from './Browser.ts';
import { openExtension } from './extension.ts';

test('an extension whose worker did not start, or ended before it answered, is loaded again', async (t) => {
  const profile = mkdtempSync(join(tmpdir(), 'torva-profile-'));
  t.mock.timers.enable({ apis: ['setTimeout'] });
  // Carries the mocked timers over to modules that import them by name.
  syncBuiltinESMExports();
  // The interval itself is not mocked: every real millisecond or so moves the mocked clock by a
  // second, so a wait of 15 seconds takes some 15 ticks.
  const timePasses = setInterval(() => t.mock.timers.tick(1000), 1);
  t.after(() => {
    clearInterval(timePasses);
    t.mock.timers.reset();
    syncBuiltinESMExports();
    rmSync(profile, { recursive: true });
  });
  const session = new EventEmitter();
  const asked: string[] = [];
  const send = async (method: string) => {
    // `push` returns the new length, so the loads are calls 1, 3 and 4, and the uninstall is 2.
    const number = asked.push(method);
    const targetInfo = { targetId: String(number), type: 'service_worker', url: 'chrome-extension://control' };
    if (method === 'Extensions.loadUnpacked' && number > 1) session.emit('Target.targetCreated', { targetInfo });
    return { id: 'control' };
  };
  const answers = (id: string) => (id === '3' ? new Promise(() => {}) : { result: { value: true } });
  const attach = async (id: string) => ({ session: { id, send: async () => answers(id) } });
  const browser = { profile, session: Object.assign(session, { send }), attach } as unknown as Browser;
  assert.equal(((await openExtension(browser, [])) as unknown as { id: string }).id, '4');
  const load = 'Extensions.loadUnpacked';
  assert.deepEqual(asked, [load, 'Extensions.uninstall', load, load]);
});
