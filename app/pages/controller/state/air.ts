import type { AirTrouble, GraphicCommand, RenderTarget } from '../../../shared/protocol.ts';
import { steady } from '../../shared/steady.ts';
import { type Air, afterCommand, endOf, type OnAir, without } from '../model/air.ts';
import { SETTLED_MS } from '../model/report.ts';
import { titleIn } from '../model/scene.ts';
import { desk } from './desk.ts';
import { markPlayed } from './runs.ts';

/** Commands that were heard since the event channel was connected: what they say holds for certain. */
export const heard = new Set<string>();

export function onCommand(command: GraphicCommand, target: RenderTarget): void {
  const { itemId, animation, ndiVideo } = command;
  if (animation === 'animate-in' || ndiVideo?.action === 'play') {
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

/** A clip that came to its end, or something that could not be shown. */
export function onEndedItself(itemId: string): void {
  const onAir = desk.get().air.get(itemId);
  if (!onAir || isOldNews(onAir)) return;
  const text = `${titleIn(desk.get(), itemId)} went off the screen by itself`;
  changeAir(without(desk.get().air, itemId));
  if (!isOver(onAir)) desk.set({ notice: { text, problem: true } });
}

/** Of several pages that show a clip, the last may tell its end when it is played again already. */
const isOldNews = ({ command, since }: OnAir) =>
  Boolean(command.ndiVideo && command.hold) && steady() < since + Math.min(SETTLED_MS, 500 * command.hold!);

/** Pages and files differ a little on how long a clip is; of some nobody knows. */
const isOver = (onAir: OnAir) =>
  onAir.command.ndiVideo !== undefined && steady() > (endOf(onAir) ?? onAir.since) - SETTLED_MS;

/** The desktop's engine shows a clip only when picture and sound are ready: its time counts from there. */
export function onClipStarted(itemId: string, since = steady()): void {
  const { air } = desk.get();
  const onAir = air.get(itemId);
  if (onAir) changeAir(new Map(air).set(itemId, { ...onAir, since }));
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
  const about = before.notice?.about;
  const isOutdated = about !== undefined && air.has(about) !== before.air.has(about);
  desk.set({ air, played, ...(isOutdated && { notice: null }) });
}
