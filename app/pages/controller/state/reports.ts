import type { AirReport, GraphicCommand, PictureReport } from '../../../shared/protocol.ts';
import { steady } from '../../shared/steady.ts';
import { afterCommand, again, goingOut, without } from '../model/air.ts';
import { judge, onOwnClock, SETTLED_MS } from '../model/report.ts';
import { titleIn } from '../model/scene.ts';
import { changeAir, heard, onClipStarted } from './air.ts';
import { desk } from './desk.ts';
import { askForAir } from './events.ts';
import { tell, tellOut } from './relay.ts';

const knowledge = { connectedAt: 0, heard, seen: new Set<string>(), doubt: 0 };
let asking: ReturnType<typeof setTimeout> | undefined;

/**
 * Whatever happened while the event channel was away, the render pages know it. What this controller holds for the air
 * counts as seen there only if it can't have changed meanwhile.
 */
export function onConnected(isCertain: boolean, doubt: number): void {
  Object.assign(knowledge, { connectedAt: steady(), doubt });
  heard.clear();
  knowledge.seen = new Set(isCertain ? desk.get().air.keys() : []);
  askForAir();
  if (isCertain) desk.set({ isAware: true });
}

export function onReport(told: AirReport): void {
  const report = onOwnClock(told, steady());
  const { output, graphics } = report;
  const { air, played } = desk.get();
  const { found, overdue, delayed, resend, gone, unsettled } = judge(report, { air, played, ...knowledge }, steady());
  for (const { command } of graphics) trustScreen(command);
  for (const { command, since } of found) {
    changeAir(afterCommand(desk.get().air, { ...command, animation: 'animate-in' }, output, since));
  }
  for (const { command, since } of delayed) onClipStarted(command.itemId, since);
  for (const { command } of overdue) tellOut(command, [output]);
  for (const key of resend) {
    const item = air.get(key)!;
    // A graphic may come twice. A clip would begin twice.
    if (item.command.ndiVideo && !desk.get().inHand) continue;
    tell(again(item, steady()), output, `${titleIn(desk.get(), key)} is not on output ${output}`);
  }
  for (const key of gone) {
    const { command } = air.get(key)!;
    const left = afterCommand(desk.get().air, goingOut(command), output, steady());
    // A busy page may only be late to tell. Noted as taken out, the graphic would then be cleared from the air.
    if (command.ndiVideo) changeAir(left);
    else desk.set({ air: left });
  }
  // Another page of that output may lack what this one has shown.
  if (!unsettled && found.length === 0) return;
  clearTimeout(asking);
  asking = setTimeout(askForAir, SETTLED_MS);
}

/** It wasn't played, so nobody takes it for done; and another output may show it all the same. */
export function onUnseen(itemId: string): void {
  changeAir(without(desk.get().air, itemId));
  const { [itemId]: _, ...played } = desk.get().played;
  desk.set({ played });
  askForAir();
}

/** What changed on air before this controller listened is known to the screen alone, until a command is heard. */
function trustScreen(command: GraphicCommand): void {
  const { itemId } = command;
  const { air } = desk.get();
  const onAir = air.get(itemId);
  if (onAir && !command.ndiVideo && !heard.has(itemId) && !knowledge.seen.has(itemId)) {
    changeAir(new Map(air).set(itemId, { ...onAir, command }));
  }
  knowledge.seen.add(itemId);
}

export function onPicture(picture: PictureReport): void {
  const { pictures } = desk.get();
  const { output, isPainted } = picture;
  if (isPainted || !pictures[output]?.isPainted) desk.set({ pictures: { ...pictures, [output]: picture } });
}
