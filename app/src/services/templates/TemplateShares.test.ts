/*
 * Checks that a byte limit per owner holds, also for shares added at the same time, and that
 * expired shares give their room back.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { TemplateShares } from './TemplateShares.ts';

const folder = mkdtempSync(join(tmpdir(), 'torva-shares-'));
after(() => rmSync(folder, { recursive: true, force: true }));
const to = { receiverId: 2, teamId: null, name: 'Title' };

test('what is over its age is deleted, and nobody fills the disk with shares', async (t) => {
  const shares = new TemplateShares(folder, 100);
  const old = await shares.add({ ownerId: 1, ...to }, Buffer.alloc(60));
  // 60 bytes are already taken, and 60 more would make 120 of the 100 allowed.
  await assert.rejects(shares.add({ ownerId: 1, ...to }, Buffer.alloc(60)), { statusCode: 413 });
  const atOnce = Array.from({ length: 3 }, () => shares.add({ ownerId: 3, ...to }, Buffer.alloc(60)));
  const outcomes = await Promise.allSettled(atOnce);
  assert.equal(outcomes.filter(({ status }) => status === 'fulfilled').length, 1);
  // One day past the 30 that a share lasts, so the next add deletes the old ones while it counts
  // what is taken.
  t.mock.timers.enable({ apis: ['Date'], now: Date.now() + 31 * 24 * 3_600_000 });
  const { shareId } = await shares.add({ ownerId: 1, ...to }, Buffer.alloc(60));
  assert.equal(await shares.readTemplateShare(old.shareId), null);
  assert.deepEqual(readdirSync(folder).sort(), [`${shareId}.json`, `${shareId}.zip`]);
});
