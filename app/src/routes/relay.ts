import type { Request, Response } from 'express';
import { isNewsGraphic } from '../../shared/newsSuitePalette.ts';
import type { GraphicCommand } from '../../shared/protocol.ts';
import { COMMAND_HEADER, RUN_HEADER } from '../../shared/show.ts';
import { isDesktopRuntime } from '../config/index.ts';
import { answerError, bodyOf } from '../controllers/answers.ts';
import { DESKTOP_MEDIA_CONNECTIONS_ERROR } from '../middleware/AuthMiddleware.ts';
import { resolveDesktopSessionUser } from '../middleware/localOperator.ts';
import { broadcastTokenOf, commandOf, type Sender, targetOf } from '../services/relay/GraphicsRelay.ts';
import { userRoom } from '../socket/rooms.ts';
import { asText, isRecord } from '../utils/looseValues.ts';
import type { ServerContext } from './context.ts';
import { newsPaletteController } from './newsPalette.ts';
import { accountByRenderToken } from './renderTokens.ts';

function senderOf(request: Request, { container }: ServerContext): Sender | undefined {
  if (request.user) return request.user;
  const renderToken = request.get('X-Render-Token');
  return renderToken ? container.resolve('userRepository').findByRenderToken(renderToken) : undefined;
}

/** The engine's own sound obeys nobody but who is signed in on this desktop. */
const isDesktopOperator = (sender: Sender | undefined, { container }: ServerContext): boolean =>
  sender !== undefined && sender.id === resolveDesktopSessionUser(container.resolve('userRepository'))?.id;

/** As large as an event of a page may be. */
const LARGEST_STATE = 1_000_000;

export function registerGraphicsUpdate(server: ServerContext): void {
  const { relay, shows, remote } = server.hub;
  const palettes = newsPaletteController(server);
  server.app.post('/api/update', (request, response) => {
    const body = bodyOf(request);
    const command = commandOf(body);
    const sender = senderOf(request, server);
    const run = request.get(RUN_HEADER);
    const mayPlay = (by: string, account: number) =>
      remote.isAwaited(by) || shows.mayPlay(userRoom(account), by, command as unknown as GraphicCommand);
    if (run && sender && !mayPlay(run, sender.id)) {
      response.json({ status: 'stopped', state: command });
      return;
    }
    if (command.ndiVideo) {
      if (!isDesktopRuntime()) {
        response.status(403).set('Cache-Control', 'no-store').json(DESKTOP_MEDIA_CONNECTIONS_ERROR);
        return;
      }
      if (isDesktopOperator(sender, server)) relay.raiseVideoCommand(body);
    }
    try {
      if (sender && isNewsGraphic(asText(command.template)))
        Object.assign(command, palettes.forPlayback(command, sender.id));
    } catch (error) {
      console.error('[NewsSuitePackage] Resolving playback colours failed:', error);
      answerError(response, 400, 'Unable to load rundown colours.');
      return;
    }
    const target = targetOf(body.renderTarget);
    const programmes = relay.send(command, body, sender);
    if (target)
      for (const room of programmes)
        shows.hear(room, command as unknown as GraphicCommand, target, request.get(COMMAND_HEADER));
    remote.done(run);
    response.json({ status: 'success', state: command });
  });
}

export function registerClearAll(server: ServerContext): void {
  const { relay } = server.hub;
  server.app.post('/api/clear-all', (request, response) => {
    const sender = senderOf(request, server);
    console.log(`[Server] Clear all channels requested by user ${sender?.id ?? 0}`);
    server.hub.clearOutputs(sender?.id, { by: request.get(COMMAND_HEADER) });
    if (isDesktopRuntime() && isDesktopOperator(sender, server))
      relay.raiseVideoCommand({ ndiVideo: { action: 'stop' } });
    response.json({ status: 'ok' });
  });
}

/** The relay's routes among the team routes: a team's stage timer, and the team of a render token. */
export function registerTeamRelay(server: ServerContext): void {
  const { app, auth, hub, container } = server;

  app.post('/api/stage-timer/update', auth.requireAuthOrRenderToken, (request: Request, response: Response) => {
    const { teamBroadcastToken, active, state } = bodyOf(request);
    const token = broadcastTokenOf(teamBroadcastToken);
    if (!token) {
      response.status(400).json({ error: 'Invalid team broadcast token' });
      return;
    }
    const teams = container.resolve('teamService').getUserTeams(auth.getUserId(request));
    if (!teams.some((team) => team.broadcast_token === token)) {
      response.status(403).json({ error: 'Broadcast token does not belong to this user' });
      return;
    }
    hub.setBroadcastTokenActive(token, active === true, auth.getUserId(request));
    if (active !== true) {
      response.json({ status: 'inactive' });
    } else if (!isRecord(state)) {
      response.status(400).json({ error: 'StageTimer state is required while broadcast is active' });
    } else if (JSON.stringify(state).length > LARGEST_STATE) {
      response.status(413).json({ error: 'StageTimer state is too large' });
    } else {
      hub.publishStageTimerForToken(token, state);
      response.json({ status: 'active' });
    }
  });

  app.get('/api/teams/active-by-token', (request, response) => {
    const account = accountByRenderToken(server, request);
    const team = container.resolve('teamService').broadcastingTeam(account.id);
    if (team) response.json({ team });
    else response.status(404).json({ error: 'No active team found' });
  });
}
