import type { Air } from '../../../../shared/air.ts';
import { steady } from '../../../shared/steady.ts';
import { aimAt, aimedAnew, isReady, NO_AIM } from '../../model/aim.ts';
import { rowIn } from '../../model/scene.ts';
import { type Desk, desk } from '../desk.ts';

let seen: Pick<Desk, 'air' | 'sent'> = { air: new Map(), sent: [] };
let shown: Air = seen.air;

/** The desk as its keys see it: what this window has just sent counts at once. */
export function atHand(state: Desk = desk.get()): Desk {
  if (!state.sent.length) return state;
  if (state.air !== seen.air || state.sent !== seen.sent) {
    seen = state;
    shown = state.sent.reduce((air: Air, { after }) => after(air), state.air);
  }
  return { ...state, air: shown };
}

/** Somebody has done something in this window: its keys are aimed at what follows from that. */
export const aim = () => desk.set({ aim: aimAt(atHand(), steady()) });

/** The target of a key is gone, and somebody has pressed it. */
export const aimAnew = (key: 'out' | 'next' | 'send') => desk.set({ aim: aimedAnew(atHand(), key, steady()) });

/** Somebody types here: what he changes on air waits to be sent, and a row that he prepares comes next. */
export function aimAtEdited(key: string): void {
  const state = atHand();
  const row = rowIn(state, key);
  const isPrepared = row && state.picked && state.selected === key && state.air.size > 0 && isReady(row, state);
  const send = state.air.has(key) && { send: key };
  desk.set({ aim: { ...state.aim, ...send, ...(isPrepared && { next: key, at: steady() }) } });
}

/** In another rundown no key means anything until somebody has chosen a row here. */
export function followRundown(): void {
  let { turn } = desk.get();
  desk.subscribe(() => {
    if (desk.get().turn === turn) return;
    ({ turn } = desk.get());
    if (desk.get().selected === null) desk.set({ aim: NO_AIM });
    else aim();
  });
}
