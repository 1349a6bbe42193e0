import { type Output, targetOf } from '../../../shared/air.ts';
import { steady } from '../../shared/steady.ts';
import { muteCommand } from '../model/clip.ts';
import { commandFor, outputsFor } from '../model/command.ts';
import { type Act, type Deck, deckOf, playing } from '../model/deck.ts';
import { type Leaving, takeOver } from '../model/places.ts';
import { CLIP, NOTE, type Row } from '../model/rundown.ts';
import { rowIn, titleIn } from '../model/scene.ts';
import { aim, aimAnew, atHand } from './aim.ts';
import { desk } from './desk.ts';
import { allSent, tell, tellClear, tellOut } from './relay.ts';
import { startTimeline, stopTimeline } from './runs.ts';
import { selectBy } from './selection.ts';

/** For what a timeline plays, or a caller from outside. */
export interface ByTimeline {
  /** Milliseconds that it was to be on air for already; it still ends in time. */
  late?: number;
  /** The run or the call that it belongs to. */
  run: string;
}

/**
 * Does what a key of the bottom row says. What comes in goes first, so that the picture is never empty between. Done once
 * everything was sent.
 */
export async function perform(act: Act, timeline?: ByTimeline): Promise<void> {
  const timelines = [
    act.start && startTimeline(act.start, timeline?.run),
    act.stop && stopTimeline(act.stop, timeline?.run),
  ];
  if (!act.stop) {
    const out = act.in ? putIn(act.in, act.out ?? [], timeline) : act.out;
    for (const { key, outputs } of out ?? []) takeOut(key, outputs, timeline?.run);
  }
  if (act.send) sendChanges(act.send);
  if (act.clear) tellClear();
  await Promise.all(timelines);
  await allSent();
}

/** A nervous finger that presses "Next" twice must not skip a graphic. */
const NEXT_REST_MS = 300;
let nextAt = 0;

/** The key of the bottom row as it stands now, pressed once. */
export function press(name: keyof Deck): void {
  const { act, isLost } = deckOf(atHand())[name];
  if (name === 'next') {
    if (steady() < nextAt + NEXT_REST_MS) return;
    nextAt = steady();
  }
  if (!act) {
    if (isLost) takeNextTarget(name);
    return;
  }
  void perform(act);
  if (act.in) desk.set({ current: act.in });
  if (act.in && !isPreparing(act)) desk.set({ selected: act.in, picked: false, marked: [] });
  aim();
}

/** Touches nothing on air, as when a row is chosen. */
function takeNextTarget(name: keyof Deck): void {
  if (name === 'in') selectBy(1, false);
  else if (name !== 'clear') aimAnew(name);
}

/** Somebody types into a graphic that the key doesn't touch, and goes on typing. */
function isPreparing(act: Act): boolean {
  const { selected } = desk.get();
  const typing = document.activeElement?.closest('.form');
  return Boolean(typing && selected && selected !== act.in && !act.out?.some(({ key }) => key === selected));
}

export function play(key: string, timeline?: ByTimeline): void {
  const row = rowIn(desk.get(), key);
  if (row && row.template !== NOTE) void perform(playing(row, atHand()), timeline);
}

/** Gives back what still has to go out for it. */
function putIn(key: string, out: readonly Leaving[], timeline?: ByTimeline): readonly Leaving[] {
  const scene = desk.get();
  const row = rowIn(scene, key);
  if (!row) return out;
  const failure = `${titleIn(scene, key)} did not go on air`;
  if (row.template === CLIP) return startClip(row, out, failure, timeline);
  const command = commandFor(row, scene.templates.get(row.template), scene.look);
  const late = timeline?.late !== undefined && { airedFor: timeline.late };
  tell({ ...command, animation: 'animate-in', ...late }, row.renderTarget, failure, timeline?.run);
  return out;
}

/** Nobody sees that a clip came late by less than this, and its first picture counts. */
const LATE_MS = 1000;

function startClip(
  row: Row,
  out: readonly Leaving[],
  failure: string,
  { late, run }: Partial<ByTimeline> = {},
): readonly Leaving[] {
  const { command, out: left } = takeOver(row, out, atHand().air, late && late >= LATE_MS ? late / 1000 : 0);
  tell(command, row.renderTarget, failure, run);
  return left;
}

function takeOut(key: string, outputs: readonly Output[], run?: string): void {
  const onAir = atHand().air.get(key);
  if (onAir) tellOut(onAir.command, outputs, run);
}

function sendChanges(key: string): void {
  const scene = atHand();
  const row = rowIn(scene, key);
  const onAir = scene.air.get(key);
  if (!row || !onAir) return;
  const failure = `${titleIn(scene, key)} was not changed on air`;
  if (onAir.command.ndiVideo) {
    tell(muteCommand(row), targetOf(onAir.outputs), failure);
    return;
  }
  const command = commandFor(row, scene.templates.get(row.template), scene.look);
  const outputs = outputsFor(row, onAir);
  tell({ ...command, animation: 'animate-in' }, targetOf(outputs), failure);
  const left = onAir.outputs.filter((output) => !outputs.includes(output));
  if (left.length) tellOut(onAir.command, left);
}
