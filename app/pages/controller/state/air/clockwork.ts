import type { Run } from '../../../../shared/show.ts';
import { steady } from '../../../shared/steady.ts';
import { groupOf, keyOf, typeOf } from '../../model/rundown.ts';
import { dueRows, END, endTime, isMissed, nextMoment, startTime } from '../../model/timeline.ts';
import { desk } from '../desk.ts';
import { play } from './playout.ts';
import { askForRows } from './runs.ts';

const alarm = new Worker(new URL('./alarm.worker.ts', import.meta.url), { type: 'module' });

const PARTS = ['runs', 'rows', 'turn', 'contact'] as const;

/** Timelines go on by themselves. What has a length the server takes out. */
export function keepTime(): void {
  alarm.onmessage = act;
  let before = desk.get();
  desk.subscribe(() => {
    const now = desk.get();
    const isNews = PARTS.some((part) => now[part] !== before[part]);
    before = now;
    if (isNews) setAlarm();
  });
}

/** By run, when each row was last asked for. */
const askedAt = new Map<string, Map<string, number>>();
const asking = new Set<string>();

const momentOf = (id: string, run: Run) => nextMoment(groupOf(desk.get().rows, id), run, askedAt.get(run.id));

function setAlarm(): void {
  const { runs, turn, contact } = desk.get();
  const waiting = Object.entries(runs).filter(([, run]) => !asking.has(run.id));
  const next = Math.min(...waiting.map(([id, run]) => momentOf(id, run)));
  // A timeline without its rows would be over at once.
  alarm.postMessage(turn !== null && contact && Number.isFinite(next) ? next - steady() : null);
}

function act(): void {
  const now = steady();
  for (const [id, run] of Object.entries(desk.get().runs))
    if (!asking.has(run.id) && momentOf(id, run) <= now) void step(id, run, now);
  setAlarm(); // it may have rung a moment too early
}

/** Every controller asks for the rows that are due, and each of them is given to one. */
async function step(id: string, run: Run, now: number): Promise<void> {
  const group = groupOf(desk.get().rows, id);
  const rows = dueRows(group, run, now);
  const missed = rows.filter((row) => typeOf(row) === 'note' || isMissed(row, group, run, now)).map(keyOf);
  const late = rows.filter((row) => typeOf(row) === 'cut' && missed.includes(keyOf(row))).map(keyOf);
  const due = rows.map(keyOf).filter((key) => !missed.includes(key));
  const isOver = now >= endTime(group, run);
  askedAt.set(run.id, new Map([...(askedAt.get(run.id) ?? []), ...[...due, END].map((key) => [key, now] as const)]));
  asking.add(run.id);
  const given = await askForRows({ group: id, run: run.id, due, missed, late, isOver }).catch((): string[] => []);
  asking.delete(run.id);
  for (const row of rows) {
    if (given.includes(keyOf(row))) play(keyOf(row), { late: steady() - startTime(row, run), run: run.id });
  }
  setAlarm();
}
