import { clipActionOf, clipIdOf, clipsMeant, laterBy } from './clipCommands.ts';
import { withFormerValues } from './formerValues.ts';
import { asText, limited, numericReading } from './looseValues.ts';
import { covers, isSeen, type NdiVideoCommand } from './media.ts';
import type { GraphicCommand, RenderTarget } from './protocol.ts';
import { CLIP_TEMPLATE } from './rundown.ts';

export type Output = 1 | 2;
export const OUTPUTS: readonly Output[] = [1, 2];

export interface OnAir {
  /** What the render pages were told last: the values on the screen. */
  command: GraphicCommand;
  outputs: readonly Output[];
  /** On the steady clock, as all times of the air are. */
  since: number;
  /** For a clip whose time counts from its picture: when it was told to come. Only the server asks. */
  toldAt?: number;
  /** A web page without a picture: its time begins with that. */
  isLoading?: boolean;
  /** A web page that the next one replaces: its last picture stands until this row's page has one. */
  standsFor?: string;
}

export const toldAtOf = ({ since, toldAt = since }: OnAir): number => toldAt;

/** Everything on air by item id, in the order it went on. */
export type Air = ReadonlyMap<string, OnAir>;

export const outputsOf = (target: RenderTarget): readonly Output[] => (target === 'both' ? OUTPUTS : [target]);
export const targetOf = (outputs: readonly Output[]): RenderTarget => (outputs.length > 1 ? 'both' : (outputs[0] ?? 1));

/** The item that a command is about. Anybody may have sent it, with whatever in it. */
export function itemOf({ itemId, ndiVideo: clip }: Partial<GraphicCommand>): string {
  if (clip) return clipIdOf(clip, itemId);
  return typeof itemId === 'object' ? '' : String(itemId);
}

/** Whether a command puts something on air, or changes what is there. */
export const playsIn = ({ animation, ndiVideo }: Partial<GraphicCommand>): boolean =>
  ndiVideo ? clipActionOf(ndiVideo) === 'play' : animation === 'animate-in';

/** What the desktop is to do for a row. A graphic may have a field of that name. */
export const actionOf = ({ template, action }: Partial<GraphicCommand>) => (template ? undefined : action);
export const isWebPage = ({ command }: Pick<OnAir, 'command'>) => actionOf(command) === 'web';
/** Clips, web pages and cuts belong to this studio, never to a team. */
export const staysHere = (command: Partial<GraphicCommand>) => Boolean(command.ndiVideo ?? actionOf(command));

/** Whether an item leaves by itself once another one is in the picture. What clips a clip replaces its command says. */
export function makesRoom({ command }: Pick<OnAir, 'command'>, coming: Pick<OnAir, 'command'>): boolean {
  const { ndiVideo: clip } = coming.command;
  if (clip) return covers(clip) && isWebPage({ command });
  return isWebPage(coming) && (isWebPage({ command }) || Boolean(command.ndiVideo && isSeen(command.ndiVideo)));
}

/** The air after a command that the server relayed to the render pages. */
export function afterCommand(air: Air, told: GraphicCommand, target: RenderTarget, now: number): Air {
  const { airedFor, ...sent } = told;
  const clip = told.ndiVideo;
  const command = { ...sent, itemId: itemOf(told), template: asText(sent.template ?? (clip && CLIP_TEMPLATE)) };
  const named = outputsOf(target);
  if (clip) return afterClip(air, { ...command, ndiVideo: clip }, named, now);
  const { itemId, animation } = command;
  const known = air.get(itemId);
  // Another graphic of the same name takes the place of the one before, and begins anew.
  const isOther = command.template !== '' && known !== undefined && command.template !== known.command.template;
  const before = isOther ? undefined : known;
  const next = new Map(air);
  if (animation === 'animate-out' || (isOther && animation !== 'animate-in')) takeFrom(next, itemId, named);
  else if (isWebPage({ command }) && animation === 'animate-in')
    return afterPage(air, { command, outputs: alsoOn(named, before) }, now);
  else if (command.template && (animation === 'animate-in' || before)) {
    const outputs = animation ? alsoOn(named, known) : before!.outputs;
    const since = before?.since ?? now - limited(airedFor, 0, Number.MAX_SAFE_INTEGER, 0);
    next.set(itemId, { command: before ? changed(before, command, now) : command, outputs, since });
  }
  return next;
}

/** What a command doesn't name stays as it is, as on the pages. */
function changed(before: OnAir, command: GraphicCommand, now: number): GraphicCommand {
  const change = withFormerValues(command, before.command, now - before.since);
  return inTime({ ...before.command, ...change }, before, now);
}

/** The desktop shows one page at a time. Another address comes as a new one. */
function afterPage(air: Air, page: Pick<OnAir, 'command' | 'outputs'>, now: number): Air {
  const { itemId, url } = page.command;
  const before = air.get(itemId);
  const isOpen = before && !before.standsFor && before.command.url === url;
  const time = isOpen ? before : { since: now, isLoading: true };
  const others = [...air].flatMap(([key, item]): [string, OnAir][] => {
    if (!isWebPage(item) || item === before) return [[key, item]];
    const outputs = item.outputs.filter((output) => page.outputs.includes(output));
    return item.isLoading || !outputs.length ? [] : [[key, { ...item, outputs, standsFor: itemId }]];
  });
  const command = isOpen ? inTime(page.command, before, now) : page.command;
  return new Map(others).set(itemId, { ...time, ...page, command });
}

/** The air without a page that stood for one that has come, or never will. */
export const withoutReplaced = (air: Air): Air =>
  new Map([...air].filter(([, { standsFor }]) => !standsFor || air.get(standsFor)?.isLoading));

/** Nobody sets a length to take something out: one that would be over already counts from now on, as do later ones. */
function inTime(command: GraphicCommand, before: OnAir, now: number): GraphicCommand {
  const { hold, holdFrom } = before.command;
  const timed = holdFrom ? { holdFrom, ...command } : command;
  if (numericReading(command.hold) === numericReading(hold)) return timed;
  const end = endOf({ ...before, command: timed });
  return end !== null && end <= now ? { ...command, holdFrom: now - before.since } : timed;
}

type ClipCommand = GraphicCommand & { ndiVideo: NdiVideoCommand };

function afterClip(air: Air, command: ClipCommand, named: readonly Output[], now: number): Air {
  const { itemId, ndiVideo: clip } = command;
  const action = clipActionOf(clip);
  const next = new Map(air);
  // A clip that is played again begins anew, as the latest.
  if (action === 'play') next.delete(itemId);
  for (const key of clipsMeant(clip, itemId, clipsIn(next))) {
    if (action === 'mute') next.set(key, withSound(air.get(key)!, clip));
    else takeFrom(next, key, named);
  }
  if (action === 'play') next.set(itemId, { command, outputs: alsoOn(named, air.get(itemId)), since: now });
  return next;
}

export const clipsIn = (air: Air) =>
  [...air].flatMap(([key, { command }]) => (command.ndiVideo ? [[key, command.ndiVideo] as const] : []));

function withSound({ command, ...item }: OnAir, { muted, gain }: NdiVideoCommand): OnAir {
  const ndiVideo = { ...command.ndiVideo!, muted: muted === true, ...(gain !== undefined && { gain }) };
  return { ...item, command: { ...command, ndiVideo } };
}

export const alsoOn = (named: readonly Output[], before: OnAir | undefined) =>
  OUTPUTS.filter((output) => named.includes(output) || before?.outputs.includes(output));

function takeFrom(air: Map<string, OnAir>, itemId: string, outputs: readonly Output[]): void {
  const item = air.get(itemId);
  const left = item?.outputs.filter((output) => !outputs.includes(output)) ?? [];
  if (item && left.length) air.set(itemId, { ...item, outputs: left });
  else air.delete(itemId);
}

/** The air without an item on these outputs. */
export function without(air: Air, itemId: string, outputs: readonly Output[]): Air {
  const next = new Map(air);
  takeFrom(next, itemId, outputs);
  return next;
}

/** Takes a clip off the outputs. */
export const stopCommand = (itemId: string): GraphicCommand => ({
  itemId,
  template: CLIP_TEMPLATE,
  ndiVideo: { action: 'stop', itemId },
});

/** What takes it off the outputs. */
export const goingOut = ({ itemId, template, ndiVideo, action }: GraphicCommand): GraphicCommand =>
  ndiVideo ? stopCommand(itemId) : { itemId, template, animation: 'animate-out', ...(!template && { action }) };

/** What shows a graphic again where it isn't any more: as it was, behind all that came later. A clip goes on, beside the others. */
export function again({ command, since }: OnAir, now: number): GraphicCommand {
  if (!command.ndiVideo) return { ...command, animation: 'animate-in', airedFor: now - since };
  const clip = laterBy((now - since) / 1000, command.ndiVideo);
  const ndiVideo = { ...clip, replaceAllOnReady: false, replaceGroupOnReady: false, replaces: [] };
  return { ...command, hold: clip.playbackDuration ?? 0, ndiVideo };
}

/** When a graphic goes out by itself; null: it stays until somebody takes it out. */
export function endOf({ command, since, isLoading }: OnAir): number | null {
  const seconds = numericReading(command.hold);
  return seconds > 0 && !isLoading
    ? since + limited(command.holdFrom, 0, Number.MAX_SAFE_INTEGER, 0) + seconds * 1000
    : null;
}
