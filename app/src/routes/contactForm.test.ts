/*
 * Posts contact forms to a real server and checks the security question, the rules for the fields
 * and the limit for each visitor. Time is a number that the tests move by hand, so minutes pass at
 * once; it runs on from test to test and is never set back. A question from askedBefore has
 * already aged, and send adds the right answer unless a test replaces it.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import type { AddressInfo } from 'node:net';
import { after, before, mock, test } from 'node:test';
import express from 'express';
import { openTestDatabase } from '../../../tests/support/testDatabase.ts';
import { createChallenge, type SecurityChallenge } from '../middleware/ContactChallenge.ts';
import { ContactRepository } from '../repositories/ContactRepository.ts';
import { ContactService } from '../services/ContactService.ts';
import { registerContactForm } from './contactForm.ts';
import type { ServerContext } from './context.ts';

const { database, cleanUp } = openTestDatabase();
const contacts = new ContactService(new ContactRepository(database));
/**
 * Lets X-Forwarded-For name the visitor, so that one process can post as many different ones.
 */
const app = express().set('trust proxy', 'loopback').use(express.json());
registerContactForm({ app, container: { resolve: () => contacts } } as unknown as ServerContext);
const server = app.listen(0, '127.0.0.1');
before(() => once(server, 'listening'));
after(() => {
  server.close();
  cleanUp();
});

/**
 * In milliseconds, as performance.now gives them: pass(2) adds 2000.
 */
let now = 0;
mock.method(performance, 'now', () => now);
const pass = (seconds: number) => {
  now += seconds * 1000;
};

let visitors = 0;
const newVisitor = () => `192.0.2.${++visitors}`;
const answerTo = ({ question }: SecurityChallenge) => {
  // Takes single digits, so both numbers of the question must be below ten: 3 and 4 give '7'.
  const [a, b] = question.match(/\d/g)!.map(Number);
  return String(a! + b!);
};

interface Answer {
  status: number;
  error?: string;
  challenge?: SecurityChallenge;
  retryAfter: string | null;
}

/**
 * By default each call comes from a new visitor, which keeps the limit of five out of the other
 * tests. What stands in more wins over the usual fields, and a member set to undefined vanishes
 * from the JSON, as if it hadn't been sent.
 */
async function send(challenge: SecurityChallenge, more: object = {}, visitor = newVisitor()): Promise<Answer> {
  const form = { name: ' Ann ', email: 'Ann@Example.com', message: 'Hello' };
  const asked = { securityToken: challenge.token, securityAnswer: answerTo(challenge) };
  const response = await fetch(`http://127.0.0.1:${(server.address() as AddressInfo).port}/api/contact`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json', 'X-Forwarded-For': visitor },
    body: JSON.stringify({ ...form, ...asked, ...more }),
  });
  const body = (await response.json()) as Omit<Answer, 'status' | 'retryAfter'>;
  return { ...body, status: response.status, retryAfter: response.headers.get('retry-after') };
}

/** A question that has stood long enough to be answered by a person. */
function askedBefore(seconds = 2): SecurityChallenge {
  const challenge = createChallenge();
  pass(seconds);
  return challenge;
}

const EXPIRED = 'The security question expired. Please answer the new question.';

test('keeps a message as it was written, and takes each question once', async () => {
  const first = askedBefore();
  const sent = await send(first, { securityAnswer: ` ${answerTo(first)} ` });
  assert.equal(sent.status, 200);
  assert.equal((await send(first)).error, EXPIRED);
  // The new question was made when the first message was accepted, so it has to age before it can
  // be answered.
  pass(2);
  assert.equal((await send(sent.challenge!, { message: 'Again' })).status, 200);

  const all = () => [...contacts.getAllContacts()].flat();
  const kept = all();
  // Newest first; the name has lost its outer spaces, while the email kept its capitals.
  assert.deepEqual(
    kept.map(({ name, email, message, is_read }) => [name, email, message, is_read]),
    [
      ['Ann', 'Ann@Example.com', 'Again', 0],
      ['Ann', 'Ann@Example.com', 'Hello', 0],
    ],
  );
  contacts.markAsRead(kept[1]!.id);
  // An unknown id must change nothing and not throw.
  contacts.markAsRead(999);
  const read = all().filter(({ is_read }) => is_read);
  assert.deepEqual(
    read.map(({ message }) => message),
    ['Hello'],
  );
});

test('says what is wrong, and asks anew only when the old question no longer counts', async () => {
  const wrong = askedBefore();
  // Made after the clock was moved, so its age is zero and any answer comes too fast.
  const patient = createChallenge();
  const cases: [SecurityChallenge, object, string, 'asks anew' | 'the question stays'][] = [
    [patient, {}, 'Please take a moment to complete the contact form.', 'the question stays'],
    [patient, { website: 'x' }, 'The contact form could not be submitted.', 'the question stays'],
    [patient, { securityToken: undefined }, EXPIRED, 'asks anew'],
  ];
  // For 7 these are '07' and the number 7: only the exact digits, as text, are right. The empty
  // answer added below is the third miss and ends the question, so the order of the cases matters.
  for (const securityAnswer of [`0${answerTo(wrong)}`, Number(answerTo(wrong))]) {
    cases.push([wrong, { securityAnswer }, 'Please check your answer to the security question.', 'the question stays']);
  }
  cases.push([
    wrong,
    { securityAnswer: '' },
    'Too many incorrect answers. Please answer the new question.',
    'asks anew',
  ]);
  for (const [challenge, more, error, next] of cases) {
    const answer = await send(challenge, more);
    assert.deepEqual([answer.status, answer.error, Boolean(answer.challenge)], [400, error, next === 'asks anew']);
  }
  pass(2);
  // The refusals haven't used up this question, and a website of mere spaces counts as empty.
  assert.equal((await send(patient, { website: '  ' })).status, 200);
  assert.equal((await send(askedBefore(30 * 60))).error, EXPIRED);
});

test('refuses fields that are missing, too long or no address, however long it would take to look', async () => {
  const invalid = 'Enter a valid name, email address and message (up to 5,000 characters).';
  // 2 + 250 + 2 = 254 characters, the longest address that passes; with one more letter in front
  // it is refused.
  const longest = `a@${'b'.repeat(250)}.c`;
  // The 90,000 dots are there for time: a pattern that tries every way to split them would take
  // very long.
  const cases: [object, string | undefined][] = [
    [{ name: 'x'.repeat(121) }, invalid],
    [{ name: ['Ann'] }, invalid],
    [{ message: ' ' }, invalid],
    [{ message: 'x'.repeat(5001) }, invalid],
    [{ email: 'ann@example' }, invalid],
    [{ email: 'ann @example.com' }, invalid],
    [{ email: 'ann@.com' }, invalid],
    [{ email: `a${longest}` }, invalid],
    [{ email: `a@${'.'.repeat(90_000)} ` }, invalid],
    [{ name: 'x'.repeat(120), email: longest, message: 'x'.repeat(5000) }, undefined],
    [{ email: 'a@b.c' }, undefined],
  ];
  for (const [more, error] of cases) {
    const answer = await send(askedBefore(), more);
    assert.equal(answer.error, error, JSON.stringify(more).slice(0, 80));
    // Refused fields use up the question too, so a new one comes with either outcome.
    assert.ok(answer.challenge);
  }
});

test('lets each visitor send five within ten minutes, also behind the proxy', async () => {
  const visitor = newVisitor();
  const statuses = [];
  // The five arrive 60, 120, 180, 240 and 300 seconds after the start of this test.
  for (let post = 0; post < 5; post += 1) statuses.push((await send(askedBefore(60), {}, visitor)).status);
  assert.deepEqual(statuses, [200, 200, 200, 200, 200]);
  // At 360 seconds the first post is 300 old, so 300 more must pass until it is ten minutes back.
  const refused = await send(askedBefore(60), {}, visitor);
  assert.deepEqual([refused.status, refused.retryAfter], [429, '300']);
  assert.equal((await send(askedBefore())).status, 200, 'another visitor');
  // The other visitor took two seconds, so this leads to 662 and the last post comes at 664, after
  // the first one lapsed at 660.
  pass(300);
  assert.equal((await send(askedBefore(), {}, visitor)).status, 200, 'ten minutes after the first');
});

test('forgets the oldest question when five thousand newer ones were asked', async () => {
  const [oldest, next] = [createChallenge(), createChallenge()];
  // With the two above that makes 5,001, one more than are remembered: the first is gone and the
  // second is now the oldest.
  for (let asked = 0; asked < 4999; asked += 1) createChallenge();
  pass(2);
  assert.equal((await send(oldest)).error, EXPIRED);
  // Its answer asked anew, and that pushed out the next one.
  assert.equal((await send(next)).error, EXPIRED);
});
