/*
 * Drives SignInAttempts to both of its limits: the failures remembered for one caller with one
 * account, and the places its queue has. The proofs fail with wrongProof, succeed, or hold their
 * turn until the event loop comes round, and the expected numbers follow from the limits set in
 * the class.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { passingTime } from '../../../tests/support/passingTime.ts';
import { SignInAttempts, wrongProof } from './SignInAttempts.ts';

const wrong = async () => {
  throw wrongProof('wrong', 401);
};
const right = async () => 'signed in';

test('ten failures in five minutes make one caller wait, for one account', async (t) => {
  const pass = passingTime(t);
  const attempts = new SignInAttempts();
  const fail = (caller: string, account: string) => assert.rejects(attempts.run(caller, account, wrong), /wrong/);
  for (let failure = 0; failure < 9; failure += 1) await fail('thief', 'ann@example.com');
  // The success wipes the nine failures before it, so the next loop needs ten new ones to reach
  // the limit.
  assert.equal(await attempts.run('thief', 'ann@example.com', right), 'signed in');

  for (let failure = 0; failure < 10; failure += 1) {
    await fail('thief', ' Ann@example.com');
    pass(10_000);
  }
  // The oldest of the ten failures is 100 s old by now: 300 - 100 leaves 200 s, and 200 / 60
  // rounds up to 4 min.
  const refused = { statusCode: 429, retryAfter: 200, message: 'Too many failed attempts. Try again in 4 min' };
  await assert.rejects(attempts.run('thief', 'ann@example.com', right), refused);
  assert.equal(await attempts.run('ann', 'ann@example.com', right), 'signed in');
  assert.equal(await attempts.run('thief', 'ben@example.com', right), 'signed in');
  pass(200_000);
  assert.equal(await attempts.run('thief', 'ann@example.com', right), 'signed in');
});

test('two prove themselves at a time, and who asks for many waits for his own', async () => {
  const attempts = new SignInAttempts();
  const order: string[] = [];
  let running = 0;
  const prove = (name: string) => async () => {
    running += 1;
    // A third proof at once would only reject its own run, which allSettled swallows; it shows as
    // more than the 25 - 20 = 5 refusals counted below.
    assert.ok(running <= 2);
    await new Promise((soon) => setImmediate(soon));
    order.push(name);
    running -= 1;
  };
  const greedy = Array.from({ length: 25 }, () => attempts.run('greedy', '', prove('greedy')));
  const others = ['a', 'b', 'c'].map((name) => attempts.run(name, '', prove(name)));
  const results = await Promise.allSettled([...greedy, ...others]);
  assert.equal(results.filter(({ status }) => status === 'rejected').length, 5);
  assert.deepEqual(
    order.slice(0, 6).filter((name) => name !== 'greedy'),
    ['a', 'b', 'c'],
  );
});

test('however many ask for many, somebody else gets in', async () => {
  const attempts = new SignInAttempts();
  const soon = () => new Promise((done) => setImmediate(done));
  const crowd = Promise.allSettled(
    Array.from({ length: 160 }, (_, number) => attempts.run(`greedy ${number % 8}`, '', soon)),
  );
  assert.equal(await attempts.run('ann', 'ann@example.com', right), 'signed in');
  // Eight callers ask 20 times each, just what one may, so these refusals come from the limit for
  // all: 160 - 100 = 60.
  const refused = (await crowd).filter(({ status }) => status === 'rejected');
  assert.equal(refused.length, 60);
});
