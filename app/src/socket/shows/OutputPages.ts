import {
  afterCommand,
  again,
  endOf,
  goingOut,
  isWebPage,
  type OnAir,
  OUTPUTS,
  type Output,
  stopCommand,
  targetOf,
  toldAtOf,
  without,
} from '../../../shared/air.ts';
import { countedInFile } from '../../../shared/clipCommands.ts';
import type { AirReport, ClipStart, GraphicCommand } from '../../../shared/protocol.ts';
import { namesUploadedTemplate } from '../../services/relay/uploadedTemplates.ts';
import { accountOf, type HubServer, type HubSocket, pagesIn } from '../hubState.ts';
import { userRoom, VISITORS } from '../rooms.ts';
import { isBare } from './Bounds.ts';
import { endedSince } from './Programme.ts';
import type { Shows } from './Shows.ts';

/** What a page tells of so soon after this server began may have been there before it. */
const JUST_BEGUN_MS = 5000;
/** Until then the desktops of a team have told a service that began anew what is on air. */
const REMINDED_MS = 15_000;
/** Timers can't wait any longer. */
const LONGEST_DELAY_MS = 2 ** 31 - 1;
/** No clip begins at the very moment of its command. */
const LATE_MS = 200;
/** Pages and files differ so much on how long a clip is. */
const NEARLY_MS = 1500;

type Shown = AirReport['graphics'][number];

const now = () => performance.now();

/** What render pages tell of their picture, and what they are told when they come late. */
export class OutputPages {
  constructor(
    private readonly io: HubServer,
    private readonly shows: Shows,
    /** When this server began to hear what is put on air. */
    private readonly startedAt = now(),
  ) {}

  /** A page has connected, or was asked. What was put on air since it connected it hears by itself. */
  shown(page: HubSocket, graphics: Shown[]): void {
    const room = roomOf(page);
    const { output, isPainted } = page.data;
    if (!room || !output) return;
    this.judge(page, room, output, graphics);
    for (const [key, item] of this.shows.of(room).air) {
      const { ndiVideo: clip } = item.command;
      if (!item.outputs.includes(output) || isWebPage(item)) continue;
      if (!clip) this.send(page, again(item, now()), item);
      else if (isPainted && !graphics.some(({ command }) => command.itemId === key)) this.bringClip(page, room, item);
      else if (isPainted)
        this.send(page, { ...item.command, ndiVideo: { action: 'mute', itemId: key, muted: clip.muted === true } });
    }
  }

  /** What a page shows and the show lacks was taken out, or was there before this server began. */
  private judge(page: HubSocket, room: string, output: Output, graphics: Shown[]): void {
    const programme = this.shows.of(room);
    const unknown = graphics.filter(({ command }) => !programme.air.get(command.itemId)?.outputs.includes(output));
    // Others may know its address, as former members of a team do: such a page is told, but never believed.
    const { isTeamBroadcast: isDoubted, broadcastToken, connectedAt } = page.data;
    // A team's desktops repeat what they have on air. For an account nobody does: it stays for as long as it was to.
    const doubtedUntil = ({ command, since }: Shown) =>
      broadcastToken ? connectedAt + REMINDED_MS : (endOf({ command, since, outputs: [output] }) ?? Infinity);
    const isOut = (graphic: Shown) =>
      graphic.since > this.startedAt + JUST_BEGUN_MS ||
      endedSince(programme, graphic.command.itemId, graphic.since) ||
      (isDoubted && doubtedUntil(graphic) <= now());
    const found = unknown.filter((graphic) => !isOut(graphic));
    for (const { command } of unknown.filter(isOut)) this.send(page, goingOut(command));
    if (!found.length) return;
    if (isDoubted) {
      askLater(page, Math.min(...found.map(doubtedUntil)) - now());
      return;
    }
    this.shows.change(room, ({ air, believed }) => {
      for (const { command } of found) if (!air.has(command.itemId)) believed.add(command.itemId);
      return {
        air: found.reduce((known, { command, since }) => {
          const told = known.get(command.itemId)?.command ?? command;
          return afterCommand(known, { ...told, animation: 'animate-in' }, output, since);
        }, air),
      };
    });
  }

  /** A clip begins anew on all pages of its output, so only the one that counts is asked. */
  private bringClip(page: HubSocket, room: string, item: OnAir): void {
    const { command } = item;
    const { itemId } = command;
    const output = page.data.output!;
    page.data.broughtBack ??= new Set();
    if (toldAtOf(item) > page.data.connectedAt || page.data.broughtBack.has(itemId)) return;
    page.data.broughtBack.add(itemId);
    const { staying } = this.shows.of(room);
    // What it was to replace has gone with the page before, and would still be heard.
    for (const key of staying[output].see(itemId).keys()) this.shows.relay(room, stopCommand(key), output);
    staying[output].hear(command, new Map());
    if ((endOf(item) ?? Number.POSITIVE_INFINITY) > now()) this.shows.relay(room, again(item, now()), output);
    else this.shows.play(room, goingOut(command), output); // the engine still knows it
  }

  /** The picture of a clip has come: its time counts from there, and what it replaces leaves. */
  began(page: HubSocket, { itemId, since, now: theirs, trimStart }: ClipStart): void {
    const room = this.roomSpokenFor(page);
    if (!room) return;
    const item = this.shows.of(room).air.get(itemId);
    if (!item?.command.ndiVideo) return;
    this.shows.see(room, itemId, outputsOf(page));
    const isFurther = trimStart - (countedInFile(item.command.ndiVideo).trimStart ?? 0);
    const begun = since + (now() - theirs) - isFurther * 1000;
    if (!(begun > item.since + LATE_MS)) return;
    const known = { ...item, since: begun, toldAt: toldAtOf(item) };
    this.shows.change(room, ({ air }) => ({ air: new Map(air).set(itemId, known) }));
  }

  /** A clip came to its end, or something could not be shown. */
  ended(page: HubSocket, itemId: string, ago = 0): void {
    const room = this.roomSpokenFor(page);
    if (!room) return;
    const outputs = outputsOf(page);
    const { air, staying } = this.shows.of(room);
    for (const output of outputs) staying[output].hear(stopCommand(itemId), air);
    const item = air.get(itemId);
    if (!item?.outputs.some((output) => outputs.includes(output))) return;
    const { ndiVideo } = item.command;
    // Of several pages that show a clip, the last may tell its end when it is played again already.
    if (ndiVideo && now() - ago < toldAtOf(item) - LATE_MS) return;
    const isOver = ndiVideo && now() > (endOf(item) ?? item.since) - NEARLY_MS;
    if (!isOver) {
      page.data.failed ??= new WeakSet();
      page.data.failed.add(item.command);
      // Where no page goes out to receivers, one that fails must not take it from the others.
      const isShown = this.othersBeside(page, room).some(({ data }) => !data.failed?.has(item.command));
      if (!page.data.isPainted && isShown) return;
      // Nobody could take it out any more.
      this.shows.relay(room, goingOut(item.command), targetOf(outputs));
    }
    const telling = isOver ? {} : { brokeOff: itemId };
    this.shows.change(room, ({ air }) => ({ air: without(air, itemId, outputs) }), telling);
  }

  /** A clip was never in the picture, and isn't on its way there any more. */
  unseen(page: HubSocket, itemId: string): void {
    const room = this.roomSpokenFor(page);
    if (!room || !this.shows.of(room).air.has(itemId)) return;
    const outputs = outputsOf(page);
    this.shows.change(
      room,
      ({ air, played }) => {
        played.delete(itemId);
        return { air: without(air, itemId, outputs) };
      },
      { unseen: itemId, isWhole: true },
    );
    // Browsers of its output may show it all the same, and nobody could take it out any more.
    this.shows.relay(room, stopCommand(itemId), targetOf(outputs));
  }

  /** The page that goes out to receivers speaks for every other page of its output. Nobody believes a team's. */
  private roomSpokenFor(page: HubSocket): string | undefined {
    const room = page.data.isTeamBroadcast ? undefined : roomOf(page);
    const isSpokenFor = () => this.othersBeside(page, room!).some(({ data }) => data.isPainted);
    return page.data.isPainted || (room && !isSpokenFor()) ? room : undefined;
  }

  /** The other pages of its output. */
  private othersBeside(page: HubSocket, room: string): HubSocket[] {
    const { output } = page.data;
    return pagesIn(this.io, room).filter(
      (other) => other !== page && other.data.output && other.data.output === output,
    );
  }

  private send(page: HubSocket, command: GraphicCommand, { command: kept } = { command }): void {
    if (isBare(kept) || (page.rooms.has(VISITORS) && namesUploadedTemplate(command))) return;
    page.emit(`update:render${page.data.output!}`, command);
  }
}

/** Once, however often it tells until then. */
function askLater(page: HubSocket, delay: number): void {
  if (page.data.isAskedLater || delay > LONGEST_DELAY_MS) return;
  page.data.isAskedLater = true;
  const ask = () => {
    page.data.isAskedLater = false;
    page.emit('air:ask');
  };
  setTimeout(ask, delay).unref();
}

/** Pages of this studio have no token, and are the operator's. */
function roomOf(page: HubSocket): string | undefined {
  if (page.data.isTeamBroadcast) return page.data.roomName;
  const account = accountOf(page);
  return account === undefined ? undefined : userRoom(account);
}

const outputsOf = ({ data: { output } }: HubSocket): readonly Output[] => (output ? [output] : OUTPUTS);
