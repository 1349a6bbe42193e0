import { type Group, keyOf, lengthOf, type Row, startOf } from './rundown.ts';

/** A group whose timeline is running. */
export interface Run {
  startedAt: number;
  /** Rows that were played since the start, by the timeline or by hand. */
  played: readonly string[];
}

const waiting = (group: Group, run: Run) => group.rows.filter((row) => !run.played.includes(keyOf(row)));

export const startTime = (row: Row, run: Run) => run.startedAt + startOf(row) * 1000;
export const endTime = (group: Group, run: Run) => run.startedAt + group.length * 1000;

/** Rows whose time has come, and that nobody has played. */
export function dueRows(group: Group, run: Run, now: number): Row[] {
  return waiting(group, run).filter((row) => startTime(row, run) <= now);
}

/** A graphic without an end that comes later than this, after its timeline is over, would surprise everybody. */
const LATE_MS = 5000;

/** Whether a row that is due was missed: no page kept the clock while its time went by. */
export function isMissed(row: Row, group: Group, run: Run, now: number): boolean {
  const start = startTime(row, run);
  const end = lengthOf(row) ? start + lengthOf(row) * 1000 : Math.max(endTime(group, run), start + LATE_MS);
  return end <= now;
}

/** When the timeline next has something to do; its own end is the last thing. */
export function nextMoment(group: Group, run: Run): number {
  return Math.min(endTime(group, run), ...waiting(group, run).map((row) => startTime(row, run)));
}
