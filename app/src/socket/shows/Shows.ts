import { randomUUID } from 'node:crypto';
import { isDeepStrictEqual } from 'node:util';
import {
  type Air,
  afterCommand,
  clipsIn,
  goingOut,
  isWebPage,
  itemOf,
  makesRoom,
  type OnAir,
  OUTPUTS,
  type Output,
  outputsOf,
  playsIn,
  staysHere,
  stopCommand,
  targetOf,
  toldAtOf,
  withoutReplaced,
} from '../../../shared/air.ts';
import { clipsMeant } from '../../../shared/clipCommands.ts';
import { isStill } from '../../../shared/media.ts';
import type { GraphicCommand, RenderTarget } from '../../../shared/protocol.ts';
import { type Memory, type OutputStates, onClock, type Show, type TimelineStep } from '../../../shared/show.ts';
import { LatestMap } from '../../utils/kept/LatestMap.ts';
import type { HubServer } from '../hubState.ts';
import { deskRoom } from '../rooms.ts';
import { Alarm } from './Alarm.ts';
import { Bounds } from './Bounds.ts';
import {
  endedSince,
  newProgramme,
  newsOf,
  noneStaying,
  outMoment,
  type Programme,
  REMEMBERED_ROWS,
  runKey,
  wholeOf,
} from './Programme.ts';
import { isName } from './readings.ts';
import { mayPlay, newRun, stepped, withPlayed } from './timelines.ts';

/** Relays a command to all pages of a room. */
type Relay = (room: string, command: GraphicCommand, target: RenderTarget) => void;

interface Telling {
  /** Controllers can't work out the rest from what they know. */
  isWhole?: boolean;
  /** What leaves and was never seen: nobody takes it for done. */
  unseen?: string | undefined;
  /** What went off the screen before its time, without being told. */
  brokeOff?: string;
  /** The command that this comes from, as its sender named it. */
  by?: string | undefined;
}

/** Of shows with nothing on air the latest: accounts cost nothing. */
const REMEMBERED_EMPTY = 5000;

const now = () => performance.now();

/**
 * What is on air, for each account and each team by the room of its pages. Every command passes here, so nobody knows it
 * better: what has a length is taken out from here, and controllers and late pages are told how the show stands.
 */
export class Shows {
  private readonly life = randomUUID();
  private readonly programmes = new Map<string, Programme>();
  private readonly empty = new LatestMap<string, Programme>(REMEMBERED_EMPTY);
  private readonly alarm = new Alarm((room) => this.takeOutWhatIsOver(room));
  /** Hears which web page the outputs of a room are to show, and which one stands until that has loaded. */
  onWebPage = (_room: string, _page: OnAir | undefined, _standing?: OnAir): void => {};

  constructor(
    private readonly io: HubServer,
    readonly relay: Relay,
    /** On a desktop nobody else can fill the memory. */
    private readonly bounds: Bounds | null,
  ) {}

  of(room: string): Programme {
    return (
      this.programmes.get(room) ??
      this.empty.get(room) ??
      newProgramme(this.bounds ? Bounds.REMEMBERED_ROWS : REMEMBERED_ROWS)
    );
  }

  /** Relays a command and notes it. */
  play(room: string, command: GraphicCommand, target: RenderTarget): void {
    this.relay(room, command, target);
    this.hear(room, command, target);
  }

  /** What was just relayed to the pages of a room. */
  hear(room: string, command: GraphicCommand, target: RenderTarget, by?: string, player?: number): void {
    const key = itemOf(command);
    if (!isName(key)) return;
    const hear = (before: Programme) => {
      const air = afterCommand(before.air, command, target, now());
      before.believed.delete(key);
      // Pages may still tell of what this server never knew.
      if (command.animation === 'animate-out') before.left.set(key, now());
      for (const output of command.ndiVideo ? outputsOf(target) : [])
        for (const still of before.staying[output].hear(command, before.air))
          this.relay(room, stopCommand(still), output);
      if (!playsIn(command)) return { air };
      if (player !== undefined) before.players.set(key, player);
      return { air, runs: withPlayed(before.runs, key), ...(!before.air.has(key) && { latest: key }) };
    };
    this.change(room, hear, { by });
  }

  /** Settings that graphics wear have changed: late pages are to show them as the others do. */
  dress(room: string, look: Partial<GraphicCommand>, wearsIt = (_: GraphicCommand) => true): void {
    const isMeant = ({ command }: OnAir) => !staysHere(command) && wearsIt(command);
    if (![...this.of(room).air.values()].some(isMeant)) return;
    this.change(room, ({ air }) => ({
      air: new Map(
        [...air].map(([key, item]) => [key, isMeant(item) ? { ...item, command: { ...item.command, ...look } } : item]),
      ),
    }));
  }

  /** A clip on air turns out to be so long, unless it was played anew meanwhile: then it may be another one. */
  async measured(room: string, key: string, measuring: Promise<number | undefined>): Promise<void> {
    const before = this.of(room).air.get(key);
    const hold = await measuring;
    const item = this.of(room).air.get(key);
    if (!before || !item || toldAtOf(item) !== toldAtOf(before)) return;
    if (!hold || hold === item.command.hold) return;
    const known = { ...item, command: { ...item.command, hold } };
    this.change(room, ({ air }) => ({ air: new Map(air).set(key, known) }));
  }

  /** Takes out what one of a team's members has on air there. */
  takeOutOf(room: string, player: number): void {
    const { air, players } = this.of(room);
    for (const [key, { command, outputs }] of air)
      if (players.get(key) === player) this.play(room, goingOut(command), targetOf(outputs));
  }

  clear(room: string, by?: string): void {
    const empty = { air: new Map(), runs: {}, clearedAt: now(), staying: noneStaying() };
    this.change(room, ({ desktop }) => ({ ...empty, desktop: desktop && { ...desktop, asked: [] } }), { by });
    this.onWebPage(room, undefined);
  }

  /** How the computer does that plays this show. */
  noteComputer(room: string, computer: OutputStates & Pick<Programme, 'trouble'>): void {
    const { silent, muted, trouble } = this.of(room);
    if (!isDeepStrictEqual(computer, { silent, muted, trouble })) this.change(room, () => computer);
  }

  /** A team that is off the air has no show. */
  forget(room: string): void {
    this.clear(room);
    this.empty.delete(room);
  }

  /** What went out with another rundown isn't marked in this one. */
  openRundown(room: string): void {
    this.change(
      room,
      ({ played, desktop }) => {
        played.clear();
        return { desktop: desktop && { ...desktop, outcomes: {} } };
      },
      { isWhole: true },
    );
  }

  startTimeline(room: string, group: string): void {
    if (isName(group)) this.change(room, ({ runs }) => ({ runs: { ...runs, [group]: newRun(now()) } }));
  }

  stopTimeline(room: string, group: string): void {
    if (!isName(group)) return;
    this.change(room, ({ left, runs: { [group]: _, ...runs } }) => {
      left.set(runKey(group), now());
      return { runs };
    });
  }

  /** Gives a controller the rows that nobody else plays. */
  stepTimeline(room: string, step: TimelineStep): string[] {
    const { [step.group]: run, ...others } = this.of(room).runs;
    if (run?.id !== step.run) return [];
    const { given, run: next } = stepped(run, step, now());
    this.change(room, () => ({ runs: next ? { ...others, [step.group]: next } : others }));
    return given;
  }

  /** Whether a timeline's command may still go on air. */
  mayPlay(room: string, run: string, command: GraphicCommand): boolean {
    return mayPlay(this.of(room).runs, run, command);
  }

  /**
   * A controller was there before this server began, and tells what it heard last. It is joined with what happened
   * since: what was taken out, or has made room, stays out.
   */
  join(room: string, heard: Memory): void {
    const { items, played, runs, latest } = onClock(heard, now());
    this.change(
      room,
      (before) => {
        // All that was before this process began, however late it is told.
        const isStillOn = (key: string, since: number) => !endedSince(before, key, Math.min(since, 0));
        const remembered = items.filter(([key, { since }]) => isStillOn(key, since));
        const known = new Map([...before.air].filter(([key]) => !before.believed.has(key)));
        const told = new Map([...before.air, ...remembered]);
        const air = new Map([...leftUnder(told, known), ...known]);
        const running = Object.entries(runs).filter(([group, { startedAt }]) => isStillOn(runKey(group), startedAt));
        const out = played.filter(([key, at]) => isStillOn(key, at));
        for (const key of told.keys()) if (!air.has(key)) out.push([key, now()]);
        before.believed.clear();
        for (const [key, at] of out) {
          before.left.set(key, at);
          before.played.set(key, at);
        }
        return {
          air: byTime(air),
          runs: {
            ...Object.fromEntries(running.map(([group, run]) => [group, { ...run, given: new Map() }])),
            ...before.runs,
          },
          latest: before.latest ?? latest,
        };
      },
      { isWhole: true },
    );
    // Outputs that died together with the server lack what was only remembered here.
    this.io.to(room).emit('air:ask');
  }

  /** The whole show, for a controller that joins or whose event channel is away. */
  tellOf(room: string): Show {
    return wholeOf(this.of(room), this.life, now());
  }

  change(room: string, make: (before: Programme) => Partial<Programme>, telling: Telling = {}): void {
    const before = this.of(room);
    const next = { ...before, ...make(before), changes: before.changes + 1 };
    next.air = withoutReplaced(next.air);
    for (const output of OUTPUTS) next.air = next.staying[output].under(next.air);
    if (this.bounds) {
      next.air = this.bounds.keep(before.air, next.air);
      next.runs = this.bounds.keepRuns(next.runs);
    }
    noteLeaving(next, before, telling.unseen);
    this.keep(room, next);
    this.alarm.set(room, Math.min(...[...next.air.values()].map(outMoment)));
    this.tellControllers(room, next, before, telling);
    const [page, standing] = webPagesIn(next.air);
    const [pageBefore, standingBefore] = webPagesIn(before.air);
    if (page !== pageBefore || standing !== standingBefore) this.onWebPage(room, page, standing);
  }

  private keep(room: string, programme: Programme): void {
    const isEmpty = programme.air.size === 0 && Object.keys(programme.runs).length === 0;
    (isEmpty ? this.programmes : this.empty).delete(room);
    (isEmpty ? this.empty : this.programmes).set(room, programme);
  }

  private tellControllers(room: string, show: Programme, before: Programme, telling: Telling): void {
    const desks = deskRoom(room);
    if (!this.io.of('/').adapter.rooms.has(desks)) return;
    const { isWhole, brokeOff, by } = telling;
    const told = isWhole ? this.tellOf(room) : newsOf(show, before, this.life, now());
    this.io.to(desks).emit('show', { ...told, brokeOff, by });
  }

  /** An item is in the picture of these outputs: what it replaces leaves, and what it hides, unless that came later. */
  see(room: string, key: string, outputs: readonly Output[]): void {
    const seen = this.of(room).air.get(key)!;
    for (const output of outputs) this.letLeave(room, seen.command, output);
    const order = [...this.of(room).air.keys()];
    const later = order.slice(order.indexOf(key));
    const on = ({ outputs: theirs }: OnAir) => theirs.filter((output) => outputs.includes(output));
    const isHidden = (item: OnAir) => on(item).length > 0 && makesRoom(item, seen);
    // What a clip was to replace is back once that has gone.
    const next = () => [...this.of(room).air].find(([other, item]) => !later.includes(other) && isHidden(item))?.[1];
    for (let item = next(); item; item = next()) this.play(room, goingOut(item.command), targetOf(on(item)));
  }

  /** A clip takes out what is of its group. What else it replaces is told to leave: a still ends no sound. */
  private letLeave(room: string, { itemId, ndiVideo: clip }: GraphicCommand, output: Output): void {
    const below = this.of(room).staying[output].see(itemId);
    const byItself = clip && !isStill(clip) ? clipsMeant(clip, itemId, clipsIn(below)) : [];
    for (const key of below.keys()) if (!byItself.includes(key)) this.relay(room, stopCommand(key), output);
  }

  private takeOutWhatIsOver(room: string): void {
    for (const item of this.of(room).air.values())
      if (outMoment(item) <= now()) this.play(room, goingOut(item.command), targetOf(item.outputs));
  }
}

/** What is left of the air where others were put on it. */
const leftUnder = (air: Air, others: Air): Air =>
  [...others.values()].reduce(
    (left, { command, outputs, since }) => afterCommand(left, command, targetOf(outputs), since),
    air,
  );
const byTime = (air: Air): Air => new Map([...air].sort(([, a], [, b]) => a.since - b.since));

function webPagesIn(air: Air) {
  const pages = [...air.values()].filter(isWebPage);
  return [pages.find(({ standsFor }) => !standsFor), pages.find(({ standsFor }) => standsFor)] as const;
}

function noteLeaving(show: Programme, { air: before }: Programme, unseen?: string): void {
  const { air, left, played, believed, players } = show;
  for (const known of [believed, players]) for (const key of known.keys()) if (!air.has(key)) known.delete(key);
  for (const [key, { outputs }] of before) {
    if (key === unseen || outputs.every((output) => air.get(key)?.outputs.includes(output))) continue;
    left.set(key, now());
    if (!air.has(key)) played.set(key, now());
  }
}
