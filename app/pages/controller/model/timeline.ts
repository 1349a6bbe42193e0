import { type Group, keyOf, type Row, startOf } from './rundown.ts';

/** A group whose timeline is running. */
export interface Run {
  startedAt: number;
  /** Rows that were played since the start, by the timeline or by hand. */
  played: readonly string[];
}

const waiting = (group: Group, run: Run) => group.rows.filter((row) => !run.played.includes(keyOf(row)));

export const startTime = (row: Row, run: Run) => run.startedAt + startOf(row) * 1000;

export function dueRows(group: Group, run: Run, now: number): Row[] {
  return waiting(group, run).filter((row) => startTime(row, run) <= now);
}

/** When the timeline next has something to do; its own end is the last thing. */
export function nextMoment(group: Group, run: Run): number {
  const end = run.startedAt + group.length * 1000;
  return Math.min(end, ...waiting(group, run).map((row) => startTime(row, run)));
}
