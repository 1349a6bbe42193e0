import type { AirTrouble, GraphicCommand, RenderTarget } from '../../../shared/protocol.ts';
import { steady } from '../../shared/steady.ts';
import { type Air, afterCommand, without } from '../model/air.ts';
import { CLIP } from '../model/rundown.ts';
import { titleIn } from '../model/scene.ts';
import { desk } from './desk.ts';
import { markPlayed } from './runs.ts';

/** Commands that were heard since the event channel was connected: what they say holds for certain. */
export const heard = new Set<string>();

export function onCommand(command: GraphicCommand, target: RenderTarget): void {
  const { itemId, animation } = command;
  if (animation === 'animate-in') {
    heard.add(itemId);
    if (!desk.get().air.has(itemId)) desk.set({ current: itemId });
    markPlayed(itemId);
  }
  changeAir(afterCommand(desk.get().air, command, target, steady()));
}

export function onCleared(): void {
  desk.set({ runs: {} });
  changeAir(new Map());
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

export function changeAir(air: Air): void {
  const before = desk.get();
  const now = steady();
  const gone = [...before.air.keys()].filter((key) => !air.has(key));
  const played = gone.length
    ? { ...before.played, ...Object.fromEntries(gone.map((key) => [key, now])) }
    : before.played;
  desk.set({ air, played });
}
