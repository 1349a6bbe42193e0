import { withFormerValues } from '../../../shared/formerValues.ts';
import type { NdiVideoCommand } from '../../../shared/media.ts';
import type { GraphicCommand, RenderTarget } from '../../../shared/protocol.ts';
import { CLIP_TEMPLATE } from '../../../shared/rundown.ts';
import { stopCommand } from './clip.ts';

export type Output = 1 | 2;
export const OUTPUTS: readonly Output[] = [1, 2];

export interface OnAir {
  /** What the render pages were told last: the values on the screen. */
  command: GraphicCommand;
  outputs: readonly Output[];
  /** On the steady clock, as all times of the air are. */
  since: number;
}

/** Everything on air by item id, in the order it went on. */
export type Air = ReadonlyMap<string, OnAir>;

export const outputsOf = (target: RenderTarget): readonly Output[] => (target === 'both' ? OUTPUTS : [target]);
export const targetOf = (outputs: readonly Output[]): RenderTarget => (outputs.length > 1 ? 'both' : (outputs[0] ?? 1));

/** The air after a command that the server relayed to the render pages. */
export function afterCommand(air: Air, told: GraphicCommand, target: RenderTarget, now: number): Air {
  const { airedFor = 0, ...sent } = told;
  const clip = told.ndiVideo;
  // Anybody of the team may have sent it, with whatever in it.
  const command = {
    ...sent,
    itemId: String(sent.itemId ?? clip?.itemId ?? ''),
    template: String(sent.template ?? (clip ? CLIP_TEMPLATE : '')),
  };
  const named = outputsOf(target);
  if (clip) return afterClip(air, { ...command, ndiVideo: clip }, named, now);
  const { itemId } = command;
  const before = air.get(itemId);
  const next = new Map(air);
  if (command.animation === 'animate-out') takeFrom(next, itemId, named);
  else if (command.animation === 'animate-in' || before) {
    const outputs = command.animation ? alsoOn(named, before) : before!.outputs;
    const noted = before ? withFormerValues(command, before.command, now - before.since) : command;
    next.set(itemId, { command: noted, outputs, since: before?.since ?? now - airedFor });
  }
  return next;
}

type ClipCommand = GraphicCommand & { ndiVideo: NdiVideoCommand };

function afterClip(air: Air, command: ClipCommand, named: readonly Output[], now: number): Air {
  const { itemId, ndiVideo: clip } = command;
  const next = new Map(air);
  if (clip.action === 'mute') {
    for (const key of meantBy(command, air)) next.set(key, withSound(air.get(key)!, clip.muted !== true));
    return next;
  }
  for (const key of endedBy(command, air)) takeFrom(next, key, named);
  // A clip that is played again begins anew.
  if (clip.action === 'play') next.set(itemId, { command, outputs: alsoOn(named, air.get(itemId)), since: now });
  return next;
}

const clipsOn = (air: Air) => [...air].flatMap(([key, { command }]) => (command.ndiVideo ? [key] : []));

function meantBy({ itemId, ndiVideo: { sourceGroupId } }: ClipCommand, air: Air): string[] {
  const groupOf = (key: string) => air.get(key)!.command.ndiVideo!.sourceGroupId;
  return clipsOn(air).filter((key) => key === itemId || (sourceGroupId && groupOf(key) === sourceGroupId));
}

function endedBy(command: ClipCommand, air: Air): string[] {
  const { action, sourceGroupId, replaceAllOnReady, replaceGroupOnReady } = command.ndiVideo;
  if (action !== 'play') return command.itemId || sourceGroupId ? meantBy(command, air) : clipsOn(air);
  if (replaceAllOnReady) return clipsOn(air);
  return replaceGroupOnReady ? meantBy(command, air) : [];
}

const withSound = (item: OnAir, on: boolean): OnAir => ({
  ...item,
  command: { ...item.command, ndiVideo: { ...item.command.ndiVideo!, muted: !on } },
});

const alsoOn = (named: readonly Output[], before: OnAir | undefined) =>
  OUTPUTS.filter((output) => named.includes(output) || before?.outputs.includes(output));

function takeFrom(air: Map<string, OnAir>, itemId: string, outputs: readonly Output[]): void {
  const item = air.get(itemId);
  const left = item?.outputs.filter((output) => !outputs.includes(output)) ?? [];
  if (item && left.length) air.set(itemId, { ...item, outputs: left });
  else air.delete(itemId);
}

/** What takes it off the outputs. */
export const goingOut = ({ itemId, template, ndiVideo }: GraphicCommand): GraphicCommand =>
  ndiVideo ? stopCommand(itemId) : { itemId, template, animation: 'animate-out' };

/** What shows a graphic again where it isn't any more: as it was, behind all that came later. A clip goes on. */
export const again = ({ command, since }: OnAir, now: number): GraphicCommand =>
  command.ndiVideo
    ? goingOn(command, command.ndiVideo, (now - since) / 1000)
    : { ...command, animation: 'animate-in', airedFor: now - since };

function goingOn(command: GraphicCommand, clip: NdiVideoCommand, passed: number): GraphicCommand {
  const { trimStart = 0, playbackDuration = 0 } = clip;
  const left = playbackDuration && playbackDuration - passed;
  return { ...command, hold: left, ndiVideo: { ...clip, trimStart: trimStart + passed, playbackDuration: left } };
}

export function without(air: Air, itemId: string): Air {
  const next = new Map(air);
  next.delete(itemId);
  return next;
}

/** When a graphic goes out by itself; null: it stays until somebody takes it out. */
export function endOf({ command, since }: OnAir): number | null {
  return command.hold ? since + command.hold * 1000 : null;
}
