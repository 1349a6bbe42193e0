/*
 * Checks the order, pace and rests of `inTurn`. The tests share its one module-wide queue, so each
 * awaits what it put there before it ends.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { passingTime } from '../../../../tests/support/passingTime.ts';
import { inTurn } from './inTurn.ts';

test('a stranger waits for his own thousands, and nobody else does', async () => {
  const done: string[] = [];
  const ask = (caller: string, name: string) =>
    new Promise<void>((answered) =>
      inTurn(caller, () => {
        done.push(name);
        answered();
      }),
    );
  // The crowd goes back behind the visitor after each piece of work, so its second piece comes
  // after the page.
  const answers = ['first', 'second', 'third'].map((name) => ask('crowd', name));
  await Promise.all([...answers, ask('visitor', 'a page')]);
  assert.deepEqual(done, ['first', 'a page', 'second', 'third']);
});

test('on the hosted service many callers share a turn of the loop, which may be long', async () => {
  let [turns, isDone] = [0, false];
  const count = () => {
    turns += 1;
    if (!isDone) setImmediate(count);
  };
  count();
  const callers = Array.from({ length: 1000 }, (_, index) => `visitor ${index}`);
  await Promise.all(callers.map((caller) => new Promise<void>((done) => inTurn(caller, done))));
  isDone = true;
  // At five callers a turn, 1000 need about 200 turns; at one a turn they would need about 1000.
  assert.ok(turns < 500, `${turns}`);
});

test('after a computer has slept, nobody waits as long as it did', async (t) => {
  const pass = passingTime(t);
  t.mock.timers.enable({ apis: ['setTimeout'] });
  process.env.TORVA_DESKTOP = 'true';
  t.after(() => delete process.env.TORVA_DESKTOP);
  inTurn('visitor', () => pass(3_600_000));
  const next = new Promise<void>((done) => inTurn('another one', done));
  // Only `setTimeout` is mocked, so `nextTurn` lets the real immediates run before each tick. Ten
  // ticks pass 10 seconds: enough for a rest capped at one second, not for one of an hour.
  for (let second = 0; second < 10; second += 1) {
    await nextTurn();
    t.mock.timers.tick(1000);
  }
  await next;
});
