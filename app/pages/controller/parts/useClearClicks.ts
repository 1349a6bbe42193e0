import { useEffect, useState } from 'react';
import { steady } from '../../shared/steady.ts';
import type { KeyCap } from '../model/deck.ts';
import { press } from '../state/air/playout.ts';
import { answer } from '../state/answers.ts';

/** So long the first click counts; and sooner than this the second one is the same, from a hand that trembles. */
const COUNTS_MS = 10_000;
const SAME_MS = 300;

/** A click can't be held: what empties the air takes a second one. Gives what the key says meanwhile. */
export function useClearClicks({ act, again = '' }: KeyCap): { says: string | undefined; click: () => void } {
  const [askedAt, setAskedAt] = useState<number | null>(null);
  useEffect(() => {
    if (askedAt === null) return;
    const forget = setTimeout(() => setAskedAt(null), COUNTS_MS);
    return () => clearTimeout(forget);
  }, [askedAt]);
  const isAsked = askedAt !== null && act !== undefined;
  const click = () => {
    if (act && !isAsked) {
      answer(again);
      setAskedAt(steady());
    } else if (!isAsked || steady() > askedAt + SAME_MS) {
      setAskedAt(null);
      press('clear');
    }
  };
  return { says: isAsked ? again : undefined, click };
}
