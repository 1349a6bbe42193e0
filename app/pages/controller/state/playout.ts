import type { AirReport, AirTrouble, GraphicCommand, RenderTarget } from '../../../shared/protocol.ts';
import { request } from '../../shared/api.ts';
import { desktop } from '../../shared/desktop.ts';
import { inOrder } from '../../shared/inOrder.ts';
import { type Air, afterCommand, endOf, type OnAir, outputsOf, targetOf, without } from '../model/air.ts';
import { commandFor } from '../model/command.ts';
import { type Act, deckOf } from '../model/deck.ts';
import { judge, SETTLED_MS } from '../model/report.ts';
import { CLIP, groupOf, keyOf, NOTE } from '../model/rundown.ts';
import { rowIn, titleIn } from '../model/scene.ts';
import { dueRows, nextMoment, type Run } from '../model/timeline.ts';
import { attempt, desk } from './desk.ts';
import { askForAir } from './events.ts';

/** Does what a key of the bottom row says. What comes in goes first, so that the picture is never empty between. */
export function perform(act: Act): void {
  if (act.in) putIn(act.in);
  if (act.start) startTimeline(act.start);
  if (act.stop) changeRun(act.stop, null);
  for (const key of act.out ?? []) takeOut(key);
  if (act.send) sendChanges(act.send);
  if (act.clear) clearAll();
}

/** A nervous finger that presses "Next" twice must not skip a graphic. */
const NEXT_REST_MS = 300;
let nextAt = 0;

/** The key of the bottom row as it stands now, pressed once. */
export function press(name: 'in' | 'out' | 'next' | 'send' | 'clear'): void {
  const { act } = deckOf(desk.get())[name];
  if (!act) return;
  if (name === 'next') {
    if (Date.now() < nextAt + NEXT_REST_MS) return;
    nextAt = Date.now();
  }
  perform(act);
  if (act.in && !isPreparing(act)) desk.set({ selected: act.in, picked: false, marked: [] });
}

/** Somebody types into a graphic that the key doesn't touch, and goes on typing. */
function isPreparing(act: Act): boolean {
  const { selected } = desk.get();
  const typing = document.activeElement?.closest('.form');
  return Boolean(typing && selected && selected !== act.in && !act.out?.includes(selected));
}

export function putIn(key: string): void {
  const scene = desk.get();
  const row = rowIn(scene, key);
  if (!row || row.template === NOTE) return;
  const command = commandFor(row, scene.templates.get(row.template), scene.look);
  tell({ ...command, animation: 'animate-in' }, row.renderTarget, `${titleIn(scene, key)} did not go on air`);
}

function takeOut(key: string): void {
  const onAir = desk.get().air.get(key);
  if (!onAir) return;
  const { itemId, template } = onAir.command;
  const failure = `${titleIn(desk.get(), key)} is still on air`;
  tell({ itemId, template, animation: 'animate-out' }, targetOf(onAir.outputs), failure);
}

function sendChanges(key: string): void {
  const scene = desk.get();
  const row = rowIn(scene, key);
  const onAir = scene.air.get(key);
  if (!row || !onAir) return;
  const command = commandFor(row, scene.templates.get(row.template), scene.look);
  const failure = `${titleIn(scene, key)} was not changed on air`;
  tell({ ...command, animation: 'animate-in' }, row.renderTarget, failure);
  const left = onAir.outputs.filter((output) => !outputsOf(row.renderTarget).includes(output));
  if (left.length) tell({ itemId: key, template: row.template, animation: 'animate-out' }, targetOf(left), failure);
}

function clearAll(): void {
  const { air, team } = desk.get();
  desk.set({ runs: {} });
  queue('The outputs were not cleared', '/api/clear-all', {}, onCleared);
  if (!team.on) return;
  for (const { command, outputs } of air.values())
    tellTeam({ ...command, animation: 'animate-out' }, targetOf(outputs));
}

function tell(command: GraphicCommand, target: RenderTarget, failure: string): void {
  const { team } = desk.get();
  const broadcast = team.on && !desktop ? { broadcast: true, teamBroadcastToken: team.token } : {};
  queue(failure, '/api/update', { ...command, ...broadcast, renderTarget: target }, () => onCommand(command, target));
  if (team.on) tellTeam(command, target);
}

/** One command at a time, in the order of the keys: an out must never overtake the in before it. */
const road = inOrder();
const teamRoad = inOrder();

function queue(failure: string, path: string, body: unknown, done: () => void): void {
  road(async () => {
    const answer = await attempt(failure, () => request(path, { body, timeout: 3000 }));
    // The event channel tells every controller what was done; without it the answer has to do.
    if (answer && !desk.get().connected) done();
  });
}

/**
 * The team's render pages hang on the hosted service, which only the desktop can reach. Logos stay here: there the same
 * address is somebody else's.
 */
function tellTeam(command: GraphicCommand, target: RenderTarget): void {
  if (!desktop) return;
  const { standardLogoWhiteUrl: _white, standardLogoRgbUrl: _rgb, ...told } = command;
  toldTeamAt = Date.now();
  teamRoad(() =>
    attempt('The team did not get it', async () => {
      const result = await desktop!.sendTeamBroadcastUpdate({ ...told, renderTarget: target });
      if (!result.success) throw new Error(result.error);
    }),
  );
}

const TEAM_QUIET_MS = 5000;
let toldTeamAt = 0;

/** A page of the team that was opened or restarted meanwhile can't ask this desk. It waits while keys are pressed. */
export function remindTeam(): void {
  const { air, team } = desk.get();
  if (!desktop || !team.on || Date.now() < toldTeamAt + TEAM_QUIET_MS) return;
  for (const { command, outputs } of air.values()) tellTeam({ ...command, animation: 'animate-in' }, targetOf(outputs));
}

export function tellTeamEverything(): void {
  for (const { command, outputs } of desk.get().air.values()) {
    const send = desktop ? tellTeam : tell;
    send({ ...command, animation: 'animate-in' }, targetOf(outputs), 'The team did not get what is on air');
  }
}

// ---- what the server reports

export function onCommand(command: GraphicCommand, target: RenderTarget): void {
  triedAt.delete(command.itemId);
  if (command.animation === 'animate-in') knowledge.heard.add(command.itemId);
  const { air, runs } = desk.get();
  if (command.animation === 'animate-in' && !air.has(command.itemId)) desk.set({ current: command.itemId });
  changeAir(afterCommand(air, command, target, Date.now()));
  const bucket = rowIn(desk.get(), command.itemId)?.bucketId;
  const run = bucket ? runs[bucket] : undefined;
  if (run && command.animation === 'animate-in' && !run.played.includes(command.itemId)) {
    changeRun(bucket!, { ...run, played: [...run.played, command.itemId] });
  }
}

export const onCleared = () => {
  desk.set({ runs: {} });
  changeAir(new Map());
};

// ---- what the render pages really show

const knowledge = { connectedAt: 0, heard: new Set<string>(), seen: new Set<string>() };
let asking: ReturnType<typeof setTimeout> | undefined;

/** Whatever happened while the event channel was away, the render pages know it. */
export function onConnected(): void {
  Object.assign(knowledge, { connectedAt: Date.now(), heard: new Set(), seen: new Set() });
  askForAir();
}

export function onReport(report: AirReport): void {
  const { output, graphics } = report;
  const { air, played } = desk.get();
  const { found, resend, gone, unsettled } = judge(report, { air, played, ...knowledge }, Date.now());
  for (const { command } of graphics) knowledge.seen.add(command.itemId);
  for (const { command, since } of found) {
    changeAir(afterCommand(desk.get().air, { ...command, animation: 'animate-in' }, output, since));
  }
  for (const key of resend) {
    const { command } = air.get(key)!;
    tell({ ...command, animation: 'animate-in' }, output, `${titleIn(desk.get(), key)} is not on output ${output}`);
  }
  for (const key of gone) {
    const { command } = air.get(key)!;
    changeAir(afterCommand(desk.get().air, { ...command, animation: 'animate-out' }, output, Date.now()));
  }
  if (!unsettled) return;
  clearTimeout(asking);
  asking = setTimeout(askForAir, SETTLED_MS);
}

/** A clip that came to its end, or a graphic that could not be shown. */
export function onEndedItself(itemId: string): void {
  const onAir = desk.get().air.get(itemId);
  if (!onAir) return;
  const text = `${titleIn(desk.get(), itemId)} went off the screen by itself`;
  changeAir(without(desk.get().air, itemId));
  desk.set({ notice: { text, problem: onAir.command.template !== CLIP } });
}

export function onTrouble({ row, trouble }: AirTrouble): void {
  desk.set({ notice: { text: `${titleIn(desk.get(), row)} ${trouble}`, problem: true } });
}

function changeAir(air: Air): void {
  const before = desk.get();
  const gone = [...before.air.keys()].filter((key) => !air.has(key));
  const now = Date.now();
  const played = gone.length
    ? { ...before.played, ...Object.fromEntries(gone.map((key) => [key, now])) }
    : before.played;
  desk.set({ air, played });
  setAlarm();
}

// ---- what happens by itself: graphics with a length go out, timelines go on

function startTimeline(group: string): void {
  changeRun(group, { startedAt: Date.now(), played: [] });
  onAlarm();
}

function changeRun(group: string, run: Run | null): void {
  const { [group]: _, ...others } = desk.get().runs;
  desk.set({ runs: run ? { ...others, [group]: run } : others });
  setAlarm();
}

const alarm = new Worker(new URL('./alarm.worker.ts', import.meta.url), { type: 'module' });
alarm.onmessage = () => onAlarm();

/** A graphic that could not be taken out at its end is tried again after this time. */
const RETRY_MS = 1000;
const triedAt = new Map<string, number>();

export function setAlarm(): void {
  const { air, runs, rows, loaded } = desk.get();
  // A timeline without its rows would be over at once.
  if (!loaded) return;
  const ends = [...air].flatMap(([key, item]) => outMoment(key, item) ?? []);
  const moments = Object.entries(runs).map(([id, run]) => nextMoment(groupOf(rows, id), run));
  const next = Math.min(...ends, ...moments);
  alarm.postMessage(Number.isFinite(next) ? next : null);
}

function outMoment(key: string, item: OnAir): number | null {
  const end = endOf(item);
  return end === null ? null : Math.max(end, (triedAt.get(key) ?? 0) + RETRY_MS);
}

function onAlarm(): void {
  const now = Date.now();
  for (const [id, run] of Object.entries(desk.get().runs)) stepTimeline(id, run, now);
  for (const [key, item] of desk.get().air) {
    const end = outMoment(key, item);
    if (end === null || end > now) continue;
    triedAt.set(key, now);
    takeOut(key);
  }
  setAlarm();
}

function stepTimeline(id: string, run: Run, now: number): void {
  const group = groupOf(desk.get().rows, id);
  const due = dueRows(group, run, now).map(keyOf);
  const ended = now >= run.startedAt + group.length * 1000;
  changeRun(id, ended ? null : { ...run, played: [...run.played, ...due] });
  due.forEach(putIn);
}
