/*
 * Checks the handover between two real processes and a third call. A child holds the lock of a
 * temporary folder and answers that it is ending, so this process must wait for its exit and then
 * get the lock. A later call must reach this process instead.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { callForward, lockSingleInstance } from './singleInstance.ts';

const folder = mkdtempSync(join(tmpdir(), 'torva-instance-'));
after(() => rmSync(folder, { recursive: true, force: true }));

/** Ends a moment after it has heard of another one. */
const ENDING = `
  const { lockSingleInstance } = await import(${JSON.stringify(new URL('./singleInstance.ts', import.meta.url).href)});
  await lockSingleInstance(${JSON.stringify(folder)}, [], () => {
    setTimeout(() => process.exit(), 50);
    return false;
  });
  process.send('locked');`;

test('who starts while the one before is ending runs in its place, and is called forward by the next', async () => {
  const words = [...process.execArgv, '--input-type=module', '-e', ENDING];
  const first = spawn(process.execPath, words, { stdio: ['ignore', 'inherit', 'inherit', 'ipc'] });
  after(() => first.kill());
  // Without this wait the test could take the lock before the child does.
  await once(first, 'message');
  const called: string[][] = [];
  // push returns the new length, at least 1, so each command line counts as taken.
  assert.ok(await lockSingleInstance(folder, [], (commandLine) => called.push(commandLine) > 0));
  assert.ok(await callForward(folder, ['next']));
  assert.deepEqual(called, [['next']]);
});
