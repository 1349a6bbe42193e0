import { setImmediate } from 'node:timers/promises';
import type { Request, Response } from 'express';
import type { TemplateCatalogUpdate } from '../../shared/hubEvents.ts';
import type { TemplateScope } from '../services/templates/TemplateScopes.ts';
import { teamRoom } from '../socket/rooms.ts';
import { SerialQueue } from '../utils/turns/SerialQueue.ts';
import type { ServerContext } from './context.ts';

export const scopeOfRequest = (
  { auth, container }: ServerContext,
  request: Request,
  named?: string,
): Promise<TemplateScope> =>
  container.resolve('templateScopes').resolveTemplateScope(auth.senderOf(request)?.id, named);

const lists = new SerialQueue();

/** One list in each turn of the loop: several long ones together would hold up everybody else. */
export const answerList = (response: Response, list: object): Promise<void> =>
  lists.run('', async () => {
    response.json(list);
    await setImmediate();
  });

/** Tells the outputs of the team, which is the active one unless it is named, and the account's own pages. */
export function emitTemplateCatalogUpdated(
  { container, hub, io }: ServerContext,
  userId: number,
  action: TemplateCatalogUpdate['action'],
  templateName: string | null = null,
  teamId: number | null = null,
): void {
  const teams = container.resolve('teamService');
  const active = teams.getActiveTeam(userId);
  const team = teamId && teamId !== active?.id ? teams.getTeam(teamId, userId) : active;
  const update: TemplateCatalogUpdate = {
    action,
    templateName,
    teamId: team?.id ?? null,
    updatedAt: new Date().toISOString(),
  };
  if (team?.broadcast_token) io.to(teamRoom(team.broadcast_token)).emit('templates:updated', update);
  hub.emitToUser('templates:updated', update, userId);
}
