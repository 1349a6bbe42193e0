import { randomBytes, randomInt } from 'node:crypto';
import type { RequestHandler } from 'express';
import { LatestMap } from '../utils/kept/LatestMap.ts';
import { recordOf, typedText } from '../utils/looseValues.ts';
import { countedAs } from '../utils/web/countedAs.ts';

/** A question that a person answers in passing, and the token that it is known by. */
export interface SecurityChallenge {
  token: string;
  question: string;
}

interface PendingChallenge {
  answer: string;
  createdAt: number;
  expires: number;
  /** Wrong answers so far. */
  attempts: number;
}

/** The posts of one address within some time. */
interface ContactRateWindow {
  count: number;
  expires: number;
}

interface Refusal {
  error: string;
  /** In place of the one that no longer counts. */
  challenge?: SecurityChallenge;
}

const MINUTE_MS = 60_000;
const CHALLENGE_MS = 30 * MINUTE_MS;
const RATE_WINDOW_MS = 10 * MINUTE_MS;
const FASTEST_PERSON_MS = 2000;
const MOST_POSTS = 5;
const MOST_ATTEMPTS = 3;
const MOST_KEPT = 5000;

const challenges = new LatestMap<string, PendingChallenge>(MOST_KEPT);
const windows = new LatestMap<string, ContactRateWindow>(MOST_KEPT);
let nextCleanUp = 0;

export function createChallenge(): SecurityChallenge {
  const now = performance.now();
  cleanUp(now);
  const [a, b] = [randomInt(1, 6), randomInt(1, 6)];
  const token = randomBytes(24).toString('hex');
  challenges.set(token, { answer: String(a + b), createdAt: now, expires: now + CHALLENGE_MS, attempts: 0 });
  return { token, question: `What is ${a} + ${b}?` };
}

/** Stands before what takes a visitor's message: programs that send one after the other don't get through. */
export const requireContactChallenge: RequestHandler = (request, response, next) => {
  const now = performance.now();
  cleanUp(now);
  const wait = countPost(countedAs(request), now);
  if (wait > 0) {
    response.status(429).set('Retry-After', String(Math.ceil(wait / 1000)));
    response.json({ error: 'Too many contact attempts. Please try again later.' });
    return;
  }
  const refusal = refusalOf(recordOf(request.body), now);
  if (refusal) response.status(400).json(refusal);
  else next();
};

/** Counts a post of an address, or says how long it has to wait. */
function countPost(address: string, now: number): number {
  const window = windows.get(address);
  if (!window || window.expires <= now) {
    windows.set(address, { count: 1, expires: now + RATE_WINDOW_MS });
    return 0;
  }
  if (window.count === MOST_POSTS) return window.expires - now;
  window.count += 1;
  return 0;
}

function refusalOf({ website, securityToken, securityAnswer }: Record<string, unknown>, now: number): Refusal | null {
  // People don't see this field.
  if (typedText(website)) return { error: 'The contact form could not be submitted.' };
  const token = typedText(securityToken);
  const pending = challenges.get(token);
  if (!pending || pending.expires <= now) {
    return replaced(token, 'The security question expired. Please answer the new question.');
  }
  if (now - pending.createdAt < FASTEST_PERSON_MS) {
    return { error: 'Please take a moment to complete the contact form.' };
  }
  if (typedText(securityAnswer) === pending.answer) {
    challenges.delete(token);
    return null;
  }
  pending.attempts += 1;
  if (pending.attempts < MOST_ATTEMPTS) return { error: 'Please check your answer to the security question.' };
  return replaced(token, 'Too many incorrect answers. Please answer the new question.');
}

function replaced(token: string, error: string): Refusal {
  challenges.delete(token);
  return { error, challenge: createChallenge() };
}

function cleanUp(now: number): void {
  if (now < nextCleanUp) return;
  nextCleanUp = now + MINUTE_MS;
  for (const kept of [challenges, windows]) {
    for (const [key, { expires }] of kept) if (expires <= now) kept.delete(key);
  }
}
