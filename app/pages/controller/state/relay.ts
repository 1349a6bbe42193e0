import { again, goingOut, type Output, targetOf } from '../../../shared/air.ts';
import type { GraphicCommand, RenderTarget } from '../../../shared/protocol.ts';
import { RUN_HEADER } from '../../../shared/show.ts';
import { request } from '../../shared/api.ts';
import { desktop } from '../../shared/desktop.ts';
import { inOrder } from '../../shared/inOrder.ts';
import { steady } from '../../shared/steady.ts';
import { titleIn } from '../model/scene.ts';
import { readShow } from './air.ts';
import { attempt, desk } from './desk.ts';
import { wasTold } from './events.ts';

/**
 * Sends a command to the render pages, and to the team's while the broadcast is on: those of a desktop follow its air by
 * another road. Clips stay in the studio. What belongs to a timeline names its run.
 */
export function tell(command: GraphicCommand, target: RenderTarget, failure: string, run?: string): void {
  const { team } = desk.get();
  const broadcast = team.on && !desktop && !command.ndiVideo ? { broadcast: true, teamBroadcastToken: team.token } : {};
  const body = { ...command, ...broadcast, renderTarget: target };
  queue(failure, '/api/update', { body, ...(run && { headers: { [RUN_HEADER]: run } }) }, command.itemId);
}

export function tellOut(command: GraphicCommand, outputs: readonly Output[], run?: string): void {
  tell(goingOut(command), targetOf(outputs), `${titleIn(desk.get(), command.itemId)} is still on air`, run);
}

export const tellClear = () => queue('The outputs were not cleared', '/api/clear-all', { body: {} });

/** What is on air already, for a team that comes to it. */
export function tellAgain(): void {
  for (const item of desk.get().air.values()) {
    if (item.command.ndiVideo) continue;
    tell(again(item, steady()), targetOf(item.outputs), 'The team did not get what is on air');
  }
}

/** One command at a time, in the order of the keys: an out must never overtake the in before it. */
const road = inOrder();

function queue(failure: string, path: string, sent: Parameters<typeof request>[1], about?: string): void {
  road(async () => {
    const sentAt = steady();
    const answer = await attempt(failure, () => request(path, { ...sent, timeout: 3000 }), about);
    // The event channel tells how the show stands; without it the server has to be asked.
    if (answer && !(await wasTold(sentAt))) await readShow();
  });
}
