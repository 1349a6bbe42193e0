/*
 * Reads and changes the calendars that belong to a user or a team. A request is first resolved to
 * a scope, whose owner tells the service which calendar is meant. The changes share one wrapper
 * that applies the change, emits an update with the server's time and then answers. The owner also
 * decides the way of the update: to one user's pages or to the room of a team.
 */
import type { Request, RequestHandler, Response } from 'express';
import type { RundownReader } from '../../services/rundown/RundownReader.ts';
import { resolveSchedulerDataScope, type SchedulerScope } from '../../services/scheduler/SchedulerScope.ts';
import type { SchedulerService } from '../../services/scheduler/SchedulerService.ts';
import type { TeamService } from '../../services/TeamService.ts';
import type { HubServer } from '../../socket/hubState.ts';
import { teamRoom } from '../../socket/rooms.ts';
import type { SocketHandler } from '../../socket/SocketHandler.ts';
import { answering, type Body, bodyOf } from '../answers.ts';

/**
 * The update goes to the pages that share the calendar, the answer only to the caller; editor is
 * the id of the signed-in user, who need not be the owner.
 */
type Change = (scope: SchedulerScope, body: Body, editor: number) => { update: { type: string }; answer: Body };

/** The calendars over HTTP. Every change is told to the pages of those who share the calendar. */
export class SchedulerController {
  constructor(
    private readonly scheduler: SchedulerService,
    private readonly teams: TeamService,
    private readonly hub: SocketHandler,
    private readonly io: HubServer,
    private readonly reader?: RundownReader,
  ) {}

  readonly read = answering(
    'message',
    async (request, response) => {
      const scope = this.resolveSchedulerScope(request);
      // Without a reader the left side is undefined and the service answers. The fallback is
      // decided before the await, so a promise that resolves to null would not trigger it.
      const answer = await (this.reader?.read(request.user!.id, 'calendar', scope, request.query) ??
        this.scheduler.answer(scope, request.query));
      response.type('json').end(answer);
    },
    { logged: '[PlaylistScheduler] Failed to load scheduler:' },
  );

  readonly saveBlock = this.changing('Failed to save block:', (scope, body, editor) => {
    const saved = this.scheduler.saveBlock(scope.owner, body, editor);
    // Pages receive everything that saveBlock returned, the caller just the id.
    return { update: { type: 'block-saved', ...saved }, answer: { id: saved.id } };
  });

  readonly deleteBlock = this.changing('Failed to delete block:', (scope, body) => {
    return { update: { type: 'block-deleted', ...this.scheduler.deleteBlock(scope.owner, body) }, answer: {} };
  });

  readonly saveFallback = this.changing('Failed to save fallback:', (scope, body, editor) => {
    this.scheduler.saveFallback(scope.owner, body, editor);
    return { update: { type: 'fallback-saved' }, answer: {} };
  });

  private changing(failure: string, change: Change): RequestHandler {
    const handle = (request: Request, response: Response) => {
      const scope = this.resolveSchedulerScope(request);
      const { update, answer } = change(scope, bodyOf(request), request.user!.id);
      // Reached only if the change did not throw, so a failed one is neither emitted nor answered
      // with ok. The time is added last and would replace a serverTime in the update.
      this.emitSchedulerUpdate(scope, { ...update, serverTime: new Date().toISOString() });
      response.json({ status: 'ok', ...answer });
    };
    return answering('message', handle, { logged: `[PlaylistScheduler] ${failure}` });
  }

  private resolveSchedulerScope(request: Request): SchedulerScope {
    // The body is not consulted on a GET, so teamId is undefined there and the scope comes from
    // the query. Otherwise the body's scope wins, and the query's counts when that is empty.
    const { scope, teamId } = request.method === 'GET' ? {} : bodyOf(request);
    return resolveSchedulerDataScope(request.user!.id, scope || request.query.scope, this.teams, teamId);
  }

  private emitSchedulerUpdate({ owner, team }: SchedulerScope, update: { type: string; serverTime: string }): void {
    // A team without a broadcast_token has no room to address: nothing is emitted, while the
    // change stands and is answered.
    if (owner.scopeType === 'user') this.hub.emitToUser('playlist-scheduler:update', update, owner.userId);
    else if (team?.broadcast_token)
      this.io.to(teamRoom(team.broadcast_token)).emit('playlist-scheduler:update', update);
  }
}
