import type { GraphicCommand, RenderTarget } from '../../../shared/protocol.ts';
import { request } from '../../shared/api.ts';
import { desktop } from '../../shared/desktop.ts';
import { inOrder } from '../../shared/inOrder.ts';
import { steady } from '../../shared/steady.ts';
import { again, goingOut, type Output, targetOf } from '../model/air.ts';
import { titleIn } from '../model/scene.ts';
import { onCleared, onCommand } from './air.ts';
import { attempt, desk } from './desk.ts';
import { wasTold } from './events.ts';

/** Sends a command to the render pages, and to the team's while the broadcast is on. Clips stay in the studio. */
export function tell(command: GraphicCommand, target: RenderTarget, failure: string): void {
  const { team } = desk.get();
  const broadcast = team.on && !desktop && !command.ndiVideo ? { broadcast: true, teamBroadcastToken: team.token } : {};
  const body = { ...command, ...broadcast, renderTarget: target };
  queue(failure, '/api/update', body, () => onCommand(command, target), command.itemId);
  if (team.on) tellTeam(command, target);
}

export function tellOut(command: GraphicCommand, outputs: readonly Output[]): void {
  tell(goingOut(command), targetOf(outputs), `${titleIn(desk.get(), command.itemId)} is still on air`);
}

export function tellClear(): void {
  const { air, team } = desk.get();
  queue('The outputs were not cleared', '/api/clear-all', {}, onCleared);
  if (!team.on) return;
  for (const { command, outputs } of air.values())
    tellTeam({ ...command, animation: 'animate-out' }, targetOf(outputs));
}

/** One command at a time, in the order of the keys: an out must never overtake the in before it. */
const road = inOrder();
const teamRoad = inOrder();

function queue(failure: string, path: string, body: unknown, done: () => void, about?: string): void {
  road(async () => {
    const sentAt = steady();
    const answer = await attempt(failure, () => request(path, { body, timeout: 3000 }), about);
    // The event channel tells every controller what was done; without it the answer has to do.
    if (answer && !(await wasTold(sentAt))) done();
  });
}

/**
 * The team's render pages hang on the hosted service, which only the desktop can reach. Logos stay here: there the same
 * address is somebody else's.
 */
function tellTeam(command: GraphicCommand, target: RenderTarget): void {
  if (!desktop || command.ndiVideo) return;
  const { standardLogoWhiteUrl: _white, standardLogoRgbUrl: _rgb, ...told } = command;
  toldTeamAt = steady();
  teamRoad(() =>
    attempt('The team did not get it', async () => {
      const result = await desktop!.sendTeamBroadcastUpdate({ ...told, renderTarget: target });
      if (!result.success) throw new Error(result.error);
    }),
  );
}

const TEAM_QUIET_MS = 5000;
let toldTeamAt = 0;

/** A page of the team that was opened or restarted meanwhile can't ask this desk. It waits while keys are pressed. */
export function remindTeam(): void {
  const { air, team } = desk.get();
  if (!desktop || !team.on || steady() < toldTeamAt + TEAM_QUIET_MS) return;
  for (const item of air.values()) tellTeam(again(item, steady()), targetOf(item.outputs));
}

export function tellTeamEverything(): void {
  for (const item of desk.get().air.values()) {
    if (item.command.ndiVideo) continue;
    const send = desktop ? tellTeam : tell;
    send(again(item, steady()), targetOf(item.outputs), 'The team did not get what is on air');
  }
}
