import { steady } from '../../shared/steady.ts';
import { endOf, type OnAir } from '../model/air.ts';
import { groupOf, keyOf } from '../model/rundown.ts';
import { dueRows, endTime, isMissed, nextMoment, type Run, startTime } from '../model/timeline.ts';
import { desk } from './desk.ts';
import { takeHand } from './hand.ts';
import { play, takeOut } from './playout.ts';
import { endTimeline, keepRun } from './runs.ts';

const alarm = new Worker(new URL('./alarm.worker.ts', import.meta.url), { type: 'module' });

const PARTS = ['air', 'runs', 'rows', 'loaded', 'connected', 'inHand'] as const;

/** What happens by itself: graphics with a length go out, timelines go on. */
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

/** Another controller keeps the clock. When nobody has acted for this long it is gone, and this one takes over. */
const PATIENCE_MS = 1000;
const patience = () => (desk.get().inHand ? 0 : PATIENCE_MS);

/** A graphic that could not be taken out at its end is tried again after this time. */
const RETRY_MS = 1000;
const triedAt = new Map<string, number>();

function setAlarm(): void {
  const { air, runs, rows, loaded, connected, inHand } = desk.get();
  // A timeline without its rows would be over at once; and who hears nothing can't know whether another one acts.
  const isReady = loaded && (connected || inHand);
  const ends = [...air].map(([key, item]) => outMoment(key, item));
  const moments = Object.entries(runs).map(([id, run]) => nextMoment(groupOf(rows, id), run));
  const next = Math.min(...ends, ...moments) + patience();
  alarm.postMessage(isReady && Number.isFinite(next) ? next - steady() : null);
}

/** A clip ends itself with its last picture. Only when no page plays it, nobody does. */
const CLIP_LATE_MS = 5000;

function outMoment(key: string, item: OnAir): number {
  const end = (endOf(item) ?? Number.POSITIVE_INFINITY) + (item.command.ndiVideo ? CLIP_LATE_MS : 0);
  return Math.max(end, (triedAt.get(key) ?? 0) + RETRY_MS);
}

function act(): void {
  const { air, runs, rows } = desk.get();
  const now = steady();
  const isDue = (moment: number) => moment + patience() <= now;
  const steps = Object.entries(runs).filter(([id, run]) => isDue(nextMoment(groupOf(rows, id), run)));
  const ends = [...air].filter(([key, item]) => isDue(outMoment(key, item)));
  if (steps.length || ends.length) takeHand();
  for (const [id, run] of steps) step(id, run, now);
  for (const [key, { outputs }] of ends) {
    triedAt.set(key, now);
    takeOut(key, outputs);
  }
  setAlarm();
}

function step(id: string, run: Run, now: number): void {
  const group = groupOf(desk.get().rows, id);
  const due = dueRows(group, run, now);
  if (now >= endTime(group, run)) endTimeline(id);
  else keepRun(id, { ...run, played: [...run.played, ...due.map(keyOf)] });
  for (const row of due) if (!isMissed(row, group, run, now)) play(keyOf(row), now - startTime(row, run));
}
