/*
 * Checks that one account's burst of requests lets another account in between.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Request, Response } from 'express';
import { accountsInTurn } from './accountsInTurn.ts';

test('accounts take turns, however many requests one of them brings at once', async () => {
  const passed: number[] = [];
  const requests = [1, 1, 1, 2].map(
    (id) =>
      new Promise<void>((done) => {
        accountsInTurn({ user: { id } } as Request, {} as Response, () => {
          passed.push(id);
          done();
        });
      }),
  );
  // Even the first request waits for a later turn of the loop.
  assert.deepEqual(passed, []);
  await Promise.all(requests);
  // Account 2 came last but goes second, ahead of the rest of account 1.
  assert.deepEqual(passed, [1, 2, 1, 1]);
});
