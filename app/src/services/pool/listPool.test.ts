/*
 * Checks that listing a pool rejects with status 504 instead of waiting forever, once earlier
 * calls to the same root never settle.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { callFiles } from '../media/fileCalls.ts';
import { listPool } from './listPool.ts';

test('whoever lists a pool whose disk has fallen silent is told', async ({ mock }) => {
  mock.timers.enable({ apis: ['setInterval'] });
  const root = '/media/asleep';
  for (let call = 0; call < 2; call += 1) void callFiles(root, () => new Promise(() => {}));
  const listed = assert.rejects(
    listPool({ root }, () => ''),
    { statusCode: 504 },
  );
  // The listing must already be waiting when the mocked clock moves.
  mock.timers.tick(12_000);
  await listed;
});
