import { CUT_LATE_MS, type Run } from '../../../shared/show.ts';
import { type Group, keyOf, lengthOf, type Row, startOf, typeOf } from './rundown.ts';

const waiting = (group: Group, run: Run) => group.rows.filter((row) => !run.played.includes(keyOf(row)));

export const startTime = (row: Row, run: Run) => run.startedAt + startOf(row) * 1000;
export const endTime = (group: Group, run: Run) => run.startedAt + group.length * 1000;

/** Whether a row would go on air by getting this start: its timeline is running, and past that. */
export function isDueWith(row: Row, startOffset: unknown, runs: Readonly<Record<string, Run>>, now: number): boolean {
  const run = runs[row.bucketId ?? ''];
  return run !== undefined && !run.played.includes(keyOf(row)) && startTime({ ...row, startOffset }, run) <= now;
}

/** Rows whose time has come, and that nobody has played. */
export function dueRows(group: Group, run: Run, now: number): Row[] {
  return waiting(group, run).filter((row) => startTime(row, run) <= now);
}

/** A graphic without an end that comes later than this, after its timeline is over, would surprise everybody. */
const LATE_MS = 5000;

/** Whether a row that is due was missed: no page kept the clock while its time went by. */
export function isMissed(row: Row, group: Group, run: Run, now: number): boolean {
  const start = startTime(row, run);
  if (typeOf(row) === 'cut') return start + CUT_LATE_MS <= now;
  const end = lengthOf(row) ? start + lengthOf(row) * 1000 : Math.max(endTime(group, run), start + LATE_MS);
  return end <= now;
}

/** What was asked for lately is looked at again after so long: another controller may play it. */
const AGAIN_MS = 1000;
/** Stands for the end of the timeline among the rows that were asked for. */
export const END = 'end';

/** When the timeline next has something to do; its own end is the last thing. */
export function nextMoment(group: Group, run: Run, askedAt: ReadonlyMap<string, number> = new Map()): number {
  const again = (key: string) => (askedAt.get(key) ?? Number.NEGATIVE_INFINITY) + AGAIN_MS;
  const starts = waiting(group, run).map((row) => Math.max(startTime(row, run), again(keyOf(row))));
  return Math.min(Math.max(endTime(group, run), again(END)), ...starts);
}
