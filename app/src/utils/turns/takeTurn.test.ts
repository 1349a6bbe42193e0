/*
 * Checks that `takeTurn` works at once until 20 ms of a loop turn are used, then queues by
 * account.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { passingTime } from '../../../../tests/support/passingTime.ts';
import { takeTurn } from './takeTurn.ts';

test('who asks for more than a turn of the loop holds waits for the rest, and lets others in between', async (t) => {
  const pass = passingTime(t);
  const done: string[] = [];
  const ask = (account: string, name: string) =>
    new Promise<void>((answered) =>
      takeTurn(account, () => {
        // One piece takes more than the 20 ms, so each fills its turn alone.
        pass(25);
        done.push(name);
        answered();
      }),
    );
  const answers = ['first', 'second', 'third', 'fourth'].map((name) => ask('crowd', name));
  assert.deepEqual(done, ['first'], 'at once');
  // The crowd's third piece lines up only once its second is done, behind the operator.
  await Promise.all([...answers, ask('operator', 'a graphic')]);
  assert.deepEqual(done, ['first', 'second', 'a graphic', 'third', 'fourth']);
});
