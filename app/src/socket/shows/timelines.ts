import { randomUUID } from 'node:crypto';
import { playsIn } from '../../../shared/air.ts';
import type { GraphicCommand } from '../../../shared/protocol.ts';
import type { TimelineStep } from '../../../shared/show.ts';
import type { Programme, ServerRun } from './Programme.ts';

type Runs = Programme['runs'];

/** Whoever was given a row and hasn't played it after so long has died or sleeps: another one gets it. */
const CONTROLLER_PATIENCE_MS = 3000;

export const newRun = (now: number): ServerRun => ({ id: randomUUID(), startedAt: now, played: [], given: new Map() });

/** The runs once a row was played, by whomever: no timeline plays it again. */
export function withPlayed(runs: Runs, key: string): Runs {
  const isNews = ({ played }: ServerRun) => !played.includes(key);
  if (!Object.values(runs).some(isNews)) return runs;
  return Object.fromEntries(
    Object.entries(runs).map(([group, run]) => [group, isNews(run) ? { ...run, played: [...run.played, key] } : run]),
  );
}

/** The rows that a controller gets to play, and the run from then on; null: it has come to its end. */
export function stepped(run: ServerRun, step: TimelineStep, now: number): { given: string[]; run: ServerRun | null } {
  const played = new Set([...run.played, ...step.missed]);
  const isGiven = (key: string) => (run.given.get(key) ?? Number.NEGATIVE_INFINITY) > now - CONTROLLER_PATIENCE_MS;
  const given = step.due.filter((key) => !played.has(key) && !isGiven(key));
  // Its last rows, and what makes room for them, are still under way.
  const isBusy = given.length > 0 || [...run.given.keys()].some(isGiven);
  if (step.isOver && !isBusy) return { given, run: null };
  const allGiven = new Map([...run.given, ...given.map((key) => [key, now] as const)]);
  return { given, run: { ...run, played: [...played], given: allGiven } };
}

/** Whether a timeline's command may still go on air: it wasn't stopped, and nobody else has played that row. */
export function mayPlay(runs: Runs, run: string, command: GraphicCommand): boolean {
  const own = Object.values(runs).find(({ id }) => id === run);
  return own !== undefined && !(playsIn(command) && own.played.includes(String(command.itemId)));
}
