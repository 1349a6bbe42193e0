import { type Air, type OnAir, targetOf } from '../../../../shared/air.ts';
import type { GraphicCommand } from '../../../../shared/protocol.ts';
import { CUT_LATE_MS } from '../../../../shared/show.ts';
import { foot, type Notice, note, say } from '../../../shared/notices.ts';
import { steady } from '../../../shared/steady.ts';
import { soundCommand } from '../../model/clip.ts';
import { commandFor, namesChanged, outputsFor } from '../../model/command.ts';
import { type Act, type Deck, deckOf, playing } from '../../model/deck.ts';
import { AIR_KEYS } from '../../model/keys.ts';
import { inPlaceOf, type Leaving, leftToTell, takeOver } from '../../model/places.ts';
import { keyOf, type Row, typeOf } from '../../model/rundown.ts';
import { type Aim, namedIn, rowIn } from '../../model/scene.ts';
import { answer } from '../answers.ts';
import { desk } from '../desk.ts';
import { selectBy } from '../rundown/selection.ts';
import { aim, aimAnew, atHand } from './aim.ts';
import { allSent, clear, goings, relay, takeOut } from './relay.ts';
import { startTimeline, stopTimeline } from './runs.ts';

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
  const run = timeline?.run;
  const timelines = [act.start && startTimeline(act.start, run), act.stop && stopTimeline(act.stop, run)];
  if (act.in && !act.stop) putIn(act.in, act.out ?? [], timeline);
  else if (act.out && !act.stop) takeOut(act.out, run);
  if (act.send) sendChanges(act.send);
  if (act.clear) clear();
  await Promise.all(timelines);
  await allSent();
}

/** A nervous finger that presses twice means it once: nobody reads so soon what the key has come to say. */
const REST_MS = 300;
let last: { name: keyof Deck; at: number; aim: Aim; said: Notice | null } | null = null;

/** The key of the bottom row as it stands now, pressed once. */
export function press(name: keyof Deck): void {
  const isRepeated = last?.name === name && last.aim === desk.get().aim && steady() < last.at + REST_MS;
  if (isRepeated) {
    sayOnce(name);
    return;
  }
  const { notice } = foot.get();
  obey(name);
  const now = desk.get();
  last = { name, at: steady(), aim: now.aim, said: foot.get().notice === notice ? null : foot.get().notice };
}

/** Whoever meant it twice reads why nothing came of that, unless the first time had something to say itself. */
function sayOnce(name: keyof Deck): void {
  const { notice } = foot.get();
  if (notice?.problem || notice?.action || (notice && notice === last?.said)) return;
  if (!deckOf(atHand())[name].act) return;
  say({ text: 'Pressed twice at once: that counts once', isTrue: () => true });
}

function obey(name: keyof Deck): void {
  const { act, says, isLost } = deckOf(atHand())[name];
  if (!act) {
    if (isLost) takeNextTarget(name, says);
    else answer(says);
    return;
  }
  letGoOfOldNews();
  void perform(act);
  if (act.in) desk.set({ current: act.in, started: null });
  if (act.start) desk.set({ started: act.start, picked: false });
  if (act.in && !isPreparing(act)) desk.set({ selected: act.in, picked: false, marked: [], fresh: null });
  aim();
}

/** Touches nothing on air, as when a row is chosen. A finger that was on its way reads why at the foot. */
function takeNextTarget(name: keyof Deck, why: string): void {
  const { selected, aim: before } = desk.get();
  const { notice } = foot.get();
  const target = { in: selected, out: before.out, next: before.next, send: null, clear: null }[name];
  const isOn = target !== null && atHand().air.has(target);
  if (target && !notice?.problem) say({ text: why, isTrue: (air) => air.has(target) === isOn });
  else answer(why);
  if (name === 'in') selectBy(1, false);
  else if (name !== 'clear') {
    aimAnew(name);
    answer(`${AIR_KEYS[name]}: ${deckOf(atHand())[name].says}`);
  }
}

/** After this a key that touches the air takes away what an earlier one had to say. */
const READ_MS = 5000;
let met: { notice: Notice; at: number } | null = null;

/** What went wrong at an earlier key has been read by now: the show goes on. */
function letGoOfOldNews(): void {
  const { notice } = foot.get();
  if (!notice?.isTrue) return;
  if (met?.notice !== notice) met = { notice, at: steady() };
  else if (steady() > met.at + READ_MS) say(null);
}

/** Somebody types into a graphic that the key doesn't touch, and goes on typing. */
function isPreparing(act: Act): boolean {
  const { selected, fresh } = desk.get();
  if (!document.activeElement?.closest('.form')) return false;
  return fresh !== null || Boolean(selected && selected !== act.in && !act.out?.some(({ key }) => key === selected));
}

export function play(key: string, timeline?: ByTimeline): void {
  const row = rowIn(desk.get(), key);
  if (row && typeOf(row) !== 'note') void perform(playing(row, atHand()), timeline);
}

function putIn(key: string, out: readonly Leaving[], timeline?: ByTimeline): void {
  const scene = atHand();
  const row = rowIn(scene, key);
  if (!row) return;
  const failure = `${namedIn(scene, key)} did not go on air`;
  const press = { failure, isTrue: (air: Air) => !air.has(key), ...(timeline && { run: timeline.run }) };
  const type = typeOf(row);
  const time = timeline?.late !== undefined && timeOf(timeline.late, scene.air.get(key));
  const command: GraphicCommand =
    type === 'clip'
      ? takeOver(row, out, lateStart(timeline))
      : { ...commandFor(row, scene.templates.get(row.template), scene.look), animation: 'animate-in', ...time };
  const left = goings(leftToTell(command, row, out, scene.air));
  const patience = type === 'cut' ? CUT_LATE_MS - (timeline?.late ?? 0) : undefined;
  const onHeard = type === 'graphic' ? () => makeRoom(row) : undefined;
  relay([{ command, target: row.renderTarget }, ...left], { ...press, onHeard, patience });
}

/** A timeline gives each graphic its whole length, also one that was on air before. */
const timeOf = (late: number, before?: OnAir) =>
  before ? { holdFrom: steady() - before.since - late } : { airedFor: late };

/** Nobody sees that a clip came late by less than this, and its first picture counts. */
const LATE_MS = 1000;

const lateStart = ({ late = 0 }: Partial<ByTimeline> = {}) => (late >= LATE_MS ? late / 1000 : 0);

/** Two windows have played into one place at once, and neither could know of the other: what came last stays. */
function makeRoom(row: Row): void {
  const scene = atHand();
  const order = [...scene.air.keys()];
  const earlier = order.slice(0, Math.max(0, order.indexOf(keyOf(row))));
  const below = inPlaceOf(row, scene).filter(({ key }) => earlier.includes(key));
  if (!below.length) return;
  takeOut(below);
  note(`${below.map(({ key }) => namedIn(scene, key)).join(' and ')} came at the same moment, and made room`);
}

function sendChanges(key: string): void {
  const scene = atHand();
  const row = rowIn(scene, key);
  const item = scene.air.get(key);
  if (!row || !item) return;
  const press = {
    failure: `${namedIn(scene, key)} was not changed on air`,
    isTrue: (air: Air) => air.has(key),
    onHeard: () => answer(`${namedIn(desk.get(), key)} changed on air`),
  };
  if (item.command.ndiVideo) {
    relay([{ command: soundCommand(row), target: targetOf(item.outputs) }], press);
    return;
  }
  const values = commandFor(row, scene.templates.get(row.template), scene.look);
  const outputs = outputsFor(row, item);
  const left = item.outputs.filter((output) => !outputs.includes(output));
  const change = { command: { ...values, animation: 'animate-in' as const }, target: targetOf(outputs) };
  relay([change, ...goings(left.length ? [{ key, outputs: left }] : [])], {
    ...press,
    changes: namesChanged(values, item),
  });
}
