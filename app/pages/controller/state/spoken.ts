import { steady } from '../../shared/steady.ts';
import { createStore } from '../../shared/store.ts';
import { cameBetween, newsOf, selectedIn } from '../model/news.ts';
import { answers } from './answers.ts';
import { type Desk, desk } from './desk.ts';

/** What was said last, and how often something was. */
export const spoken = createStore({ words: '', turn: 0 });

/** What a key does comes in several pieces, and is one sentence. */
const SETTLE_MS = 150;
/** What nobody here has done is told at once, and what follows on it together: a timeline is no flood of words. */
const QUIET_MS = 5000;

/** What nobody has told yet. */
const NOTHING: Partial<Desk> = { rows: [], air: new Map(), runs: {}, silent: [], selected: null };

/** The desk as whoever listens knows it. */
let known: Desk | null = null;
/** When something was last told that nobody here had done. */
let toldAt = Number.NEGATIVE_INFINITY;
let isSoon = false;
let later: ReturnType<typeof setTimeout> | undefined;

/** For whoever doesn't see the desk: tells what has changed on air, and what his own keys came to. */
export function speakOfDesk(): void {
  desk.subscribe(speakSoon);
  answers.subscribe(speakSoon);
}

function speakSoon(): void {
  if (isSoon) return;
  isSoon = true;
  setTimeout(speak, SETTLE_MS);
}

function speak(): void {
  isSoon = false;
  const now = desk.get();
  // What is under way has its news when it is done, which changes the desk again.
  if (!now.isAware || now.turn === null || now.sent.length) return;
  const before = known ?? { ...now, ...NOTHING };
  const { given } = answers.get();
  const choice = choiceBetween(before, now);
  const isOwn = given.length > 0 || choice !== '' || now.aim !== before.aim;
  clearTimeout(later);
  const wait = toldAt + QUIET_MS - steady();
  if (!isOwn && wait > 0) {
    later = setTimeout(speakSoon, wait);
    return;
  }
  const phrases = [...new Set([...given, ...newsOf(before, now), choice])].filter(Boolean);
  known = now;
  if (given.length) answers.set({ given: [] });
  if (!phrases.length) return;
  if (!isOwn) toldAt = steady();
  spoken.set({ words: `${phrases.join('. ')}.`, turn: spoken.get().turn + 1 });
}

/** A row that was chosen or moved here. What has just come on air was told with that. */
function choiceBetween(before: Desk, now: Desk): string {
  if (now.marked.length > 1 && now.marked !== before.marked) return `${now.marked.length} rows selected`;
  const isSame = now.selected === before.selected && now.moves === before.moves;
  return isSame || cameBetween(before, now).includes(now.selected ?? '') ? '' : selectedIn(now);
}
