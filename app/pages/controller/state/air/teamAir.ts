import {
  type Air,
  again,
  endOf,
  goingOut,
  type OnAir,
  type Output,
  staysHere,
  targetOf,
} from '../../../../shared/air.ts';
import type { GraphicCommand } from '../../../../shared/protocol.ts';
import { hosted } from '../../../shared/hosted.ts';
import { attempt } from '../../../shared/notices.ts';
import { steady } from '../../../shared/steady.ts';
import { desk } from '../desk.ts';
import { answerForTeam } from '../people/teamAnswer.ts';
import { withLogos } from './teamLogos.ts';

// The team's render pages hang on the hosted service, which only the desktop can reach: they follow what is on air here.

/** What the service was last told of each graphic, once it has answered. */
let told: Air = new Map();
/** What changed since, in that order. */
const changed = new Set<string>();
/** What is repeated for pages and services that began anew; changes go first. */
const repeated = new Set<string>();
let telling: Promise<void> | null = null;

export function followAir(): void {
  let before = desk.get();
  desk.subscribe(() => {
    const now = desk.get();
    const isNews = now.air !== before.air || now.team.on !== before.team.on;
    before = now;
    if (!isNews) return;
    if (!now.team.on) forget();
    else tellChanges();
  });
}

function forget(): void {
  told = new Map();
  changed.clear();
  repeated.clear();
}

function tellChanges(): void {
  const { air } = desk.get();
  // What comes in goes first, so that the picture is never empty between.
  for (const key of [...air.keys(), ...told.keys()]) if (air.get(key) !== told.get(key)) changed.add(key);
  telling ??= Promise.resolve().then(tellAll);
}

/** What ends so soon might end there before this arrives, and come back. */
const ENDING_MS = 3000;

/** Tells the air once more, and what didn't get through. */
export function remindTeam(): void {
  if (!desk.get().team.on) return;
  for (const [key, item] of desk.get().air)
    if ((endOf(item) ?? steady() + 2 * ENDING_MS) > steady() + ENDING_MS) repeated.add(key);
  tellChanges();
}

/** Settles when nothing is under way to the service. */
export const whenTold = async () => void (await telling);

async function tellAll(): Promise<void> {
  for (;;) {
    const from = changed.size ? changed : repeated;
    const [key] = from;
    if (key === undefined) break;
    from.delete(key);
    await tellOf(key);
  }
  telling = null;
}

async function tellOf(key: string): Promise<void> {
  const { air, team } = desk.get();
  const item = air.get(key);
  const before = told.get(key);
  if (staysHere((item ?? before)?.command ?? {})) return;
  const left = before?.outputs.filter((output) => !item?.outputs.includes(output)) ?? [];
  const hasArrived =
    (!item || (await send(again(item, steady()), item.outputs, team.token))) &&
    (!left.length || (await send(goingOut(before!.command), left, team.token)));
  // Another team has heard nothing of it yet.
  if (hasArrived && desk.get().team === team) note(key, item);
}

function note(key: string, item: OnAir | undefined): void {
  const next = new Map(told);
  if (item) next.set(key, item);
  else next.delete(key);
  told = next;
}

async function send(command: GraphicCommand, outputs: readonly Output[], token: string): Promise<boolean> {
  const update = await withLogos(command);
  const answer = await attempt('The team did not get it', async () => {
    const meant = { teamBroadcastToken: token, renderTarget: targetOf(outputs) };
    const result = await answerForTeam(token, hosted.sendTeamBroadcastUpdate({ ...update, ...meant }));
    if (!result.success && !result.isOver) throw new Error(result.error);
    return result;
  });
  return answer !== undefined;
}
