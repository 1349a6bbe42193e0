import { foot } from '../../shared/notices.ts';
import { steady } from '../../shared/steady.ts';
import { createStore } from '../../shared/store.ts';
import { cameBetween, newsOf, selectedIn } from '../model/news.ts';
import { answers } from './answers.ts';
import { type Desk, desk } from './desk.ts';
import { diagnostics } from './diagnostics.ts';
import { footLine } from './footLine.ts';

/** What was said last, and how often something was. */
export const spoken = createStore({ words: '', turn: 0 });

/** What a key does comes in several pieces, and is one sentence. */
const SETTLE_MS = 150;
/** What nobody here has done is told at once, and what follows on it together: a timeline is no flood of words. */
const QUIET_MS = 5000;

interface Known {
  state: Desk;
  foot: string;
  error: string;
  /** When something was last said that nobody here had done. */
  at: number;
}

/** What nobody has told yet. */
const NOTHING: Partial<Desk> = { air: new Map(), runs: {}, silent: [], selected: null };

/** What whoever listens knows. */
let before: Known | null = null;
let isSoon = false;
let later: ReturnType<typeof setTimeout> | undefined;

/** For whoever doesn't see the desk: tells what has changed on air, and what his own keys came to. */
export function speakOfDesk(): void {
  for (const store of [desk, foot, diagnostics, answers]) store.subscribe(speakSoon);
}

function speakSoon(): void {
  if (isSoon) return;
  isSoon = true;
  setTimeout(speak, SETTLE_MS);
}

function speak(): void {
  isSoon = false;
  const state = desk.get();
  // What is under way has its news when it is done, which changes the desk again.
  if (!state.isAware || state.turn === null || state.sent.length) return;
  const line = footLine(state, foot.get().notice);
  const now: Known = {
    state,
    foot: [line?.text, line?.more].filter(Boolean).join(': '),
    error: diagnostics.get().error?.title ?? '',
    at: steady(),
  };
  const { given } = answers.get();
  const isOwn = given.length > 0 || state.aim !== before?.state.aim;
  const isSaid = now.foot !== before?.foot || now.error !== before.error;
  clearTimeout(later);
  if (before && !isOwn && !isSaid && now.at < before.at + QUIET_MS) {
    later = setTimeout(speakSoon, before.at + QUIET_MS - now.at);
    return;
  }
  const then = before?.state ?? { ...state, ...NOTHING };
  const words = [
    ...given,
    ...newsOf(then, state),
    choiceBetween(then, state),
    now.foot !== before?.foot && now.foot,
    now.error !== before?.error && now.error,
  ];
  const phrases = [...new Set(words.filter(Boolean))];
  before = phrases.length && !isOwn ? now : { ...now, at: before?.at ?? 0 };
  if (given.length) answers.set({ given: [] });
  if (phrases.length) spoken.set({ words: `${phrases.join('. ')}.`, turn: spoken.get().turn + 1 });
}

/** A row that was chosen or moved here. What has just come on air was told with that. */
function choiceBetween(then: Desk, now: Desk): string {
  if (now.marked.length > 1 && now.marked !== then.marked) return `${now.marked.length} rows selected`;
  const isSame = now.selected === then.selected && now.moves === then.moves;
  return isSame || cameBetween(then, now).includes(now.selected ?? '') ? '' : selectedIn(now);
}
