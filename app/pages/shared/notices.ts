import type { Air } from '../../shared/air.ts';
import { createStore } from './store.ts';

/** Something that is true or not by what is on air. */
export type Claim = (air: Air) => boolean;

export interface Notice {
  text: string;
  /** Something failed, as against something that was done. */
  problem?: boolean;
  /** For what says how the air stands: it goes as soon as that has changed. */
  isTrue?: Claim;
  action?: { label: string; run: () => void };
}

/** The line at the foot of a page. It stays until something else is said, or what it says is no longer true. */
export const foot = createStore<{ notice: Notice | null }>({ notice: null });

export const say = (notice: Notice | null) => foot.set({ notice });

export const note = (text: string, action?: Notice['action']) => say({ text, ...(action && { action }) });

/** Takes back what was said in these words, unless something else stands there by now. */
export function unsay(text: string): void {
  if (foot.get().notice?.text === text) say(null);
}

export function unsayUntrue(air: Air): void {
  if (foot.get().notice?.isTrue?.(air) === false) say(null);
}

/** Runs a request for the operator; a failure stands in the line at the foot, in its own words, until it works. */
export async function attempt<T>(
  what: string,
  run: () => Promise<T>,
  sayWhy: (notice: Notice) => void = say,
): Promise<T | undefined> {
  try {
    const answer = await run();
    if (foot.get().notice?.text.startsWith(`${what}: `)) say(null);
    return answer;
  } catch (error) {
    sayWhy({ text: `${what}: ${error instanceof Error ? error.message : error}`, problem: true });
    return undefined;
  }
}
