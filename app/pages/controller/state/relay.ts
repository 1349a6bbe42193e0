import { type Air, afterCommand, again, goingOut, type Output, targetOf } from '../../../shared/air.ts';
import type { GraphicCommand, RenderTarget } from '../../../shared/protocol.ts';
import { COMMAND_HEADER, RUN_HEADER } from '../../../shared/show.ts';
import { request } from '../../shared/api.ts';
import { desktop } from '../../shared/desktop.ts';
import { inOrder } from '../../shared/inOrder.ts';
import { steady } from '../../shared/steady.ts';
import { titleIn } from '../model/scene.ts';
import { readShow } from './air.ts';
import { attempt, desk, type Sent } from './desk.ts';
import { socket } from './events.ts';

/**
 * Sends a command to the render pages, and to the team's while the broadcast is on: those of a desktop follow its air by
 * another road. Clips stay in the studio. What no key was pressed for names what it belongs to.
 */
export function tell(command: GraphicCommand, target: RenderTarget, failure: string, run?: string): void {
  const { team } = desk.get();
  const broadcast = team.on && !desktop && !command.ndiVideo ? { broadcast: true, teamBroadcastToken: team.token } : {};
  const body = { ...command, ...broadcast, renderTarget: target };
  const after = (air: Air) => afterCommand(air, command, target, steady());
  queue({ failure, path: '/api/update', body, after, about: command.itemId, ...(run && { run }) });
}

export function tellOut(command: GraphicCommand, outputs: readonly Output[], run?: string): void {
  tell(goingOut(command), targetOf(outputs), `${titleIn(desk.get(), command.itemId)} is still on air`, run);
}

export const tellClear = () =>
  queue({ failure: 'The outputs were not cleared', path: '/api/clear-all', body: {}, after: () => new Map() });

/** What is on air already, for a team that comes to it. */
export function tellAgain(): void {
  for (const item of desk.get().air.values()) {
    if (item.command.ndiVideo) continue;
    tell(again(item, steady()), targetOf(item.outputs), 'The team did not get what is on air');
  }
}

/** One command at a time, in the order of the keys: an out must never overtake the in before it. */
const road = inOrder();

/** Done once everything was sent that has been told until now. */
export const allSent = () => road(async () => {});

interface Order extends Pick<Sent, 'after'> {
  failure: string;
  path: string;
  body: object;
  about?: string;
  run?: string;
}

/** Sent from this page alone; only secure addresses draw better names. */
const sender = `${Date.now()}-${Math.random()}`;
let count = 0;

function queue({ failure, path, body, after, about, run }: Order): void {
  const id = `${sender}-${++count}`;
  const headers = { [COMMAND_HEADER]: id, ...(run && { [RUN_HEADER]: run }) };
  desk.set({ sent: [...desk.get().sent, { id, after }] });
  road(async () => {
    const answer = await attempt(
      failure,
      () => request<{ status: string }>(path, { body, headers, timeout: 3000 }),
      about,
    );
    if (answer && answer.status !== 'stopped') void hearOf(id);
    else forget(id);
  });
}

const isUnderWay = (id: string) => desk.get().sent.some((sent) => sent.id === id);
const forget = (id: string) => desk.set({ sent: desk.get().sent.filter((sent) => sent.id !== id) });

const SILENCE_MS = 500;
const LOOK_MS = 20;

/**
 * The event channel tells what came of a command; without it the server has to be asked. One that stays silent is broken,
 * though nobody has said so yet: it is opened anew.
 */
async function hearOf(id: string): Promise<void> {
  for (const until = steady() + SILENCE_MS; socket.connected && isUnderWay(id) && steady() < until; )
    await new Promise((resolve) => setTimeout(resolve, LOOK_MS));
  if (!isUnderWay(id)) return;
  if (socket.connected) socket.disconnect().connect();
  await readShow();
  forget(id);
}
