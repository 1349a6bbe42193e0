import { steady } from '../../../shared/steady.ts';
import { shortened } from '../../model/deck.ts';
import { keyOf, type Row } from '../../model/rundown.ts';
import { numberIn, rowIn } from '../../model/scene.ts';
import { isDueWith } from '../../model/timeline.ts';
import { desk, type Step } from '../desk.ts';
import { idNow } from './newIds.ts';
import { select } from './selection.ts';
import type { Patch } from './server.ts';

/** What somebody writes into the same fields without a longer pause is one step. */
const PAUSE_MS = 3000;

interface Writing {
  fields: string;
  /** What stands there since. */
  words: Patch;
  at: number;
  step: Step;
}

let last: Writing | null = null;

/** Other steps take old news from the foot; who writes may just be reading that. */
export function rememberWriting(row: Row, words: Patch, write: (row: Row, words: Patch) => void): void {
  const { steps } = desk.get();
  const fields = `${row.id} ${Object.keys(words)}`;
  const at = steady();
  if (last?.fields === fields && last.step === steps.at(-1) && at < last.at + PAUSE_MS) {
    Object.assign(last, { words, at });
    return;
  }
  const before = Object.fromEntries(Object.keys(words).map((field) => [field, row[field] ?? null]));
  const rowNow = () => rowIn(desk.get(), String(idNow(row.id)));
  const step: Step = {
    at,
    isPast: () => !holds(rowNow(), writing.words) || isDueNow(rowNow()!, before),
    async takeBack() {
      const now = rowNow()!;
      const [word] = Object.values(writing.words);
      write(now, before);
      if (desk.get().selected !== keyOf(now)) select(keyOf(now));
      const what = typeof word === 'string' && word.trim() ? `“${shortened(word)}”` : 'the last change';
      return `Row ${numberIn(desk.get(), keyOf(now))}: ${what} was taken back`;
    },
  };
  const writing = { fields, words, at, step };
  last = writing;
  desk.set({ steps: [...steps, step] });
}

/** Nothing goes on air because it is taken back. */
const isDueNow = (row: Row, { startOffset }: Patch) =>
  startOffset !== undefined && isDueWith(row, startOffset, desk.get().runs, steady());

/** What a colleague has written over stays. */
const holds = (row: Row | undefined, words: Patch) =>
  row !== undefined &&
  Object.entries(words).every(([field, value]) => JSON.stringify(row[field]) === JSON.stringify(value));
