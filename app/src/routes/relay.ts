import { setImmediate } from 'node:timers/promises';
import type { Request, Response } from 'express';
import { actionOf, goingOut, itemOf, type OnAir, playsIn } from '../../shared/air.ts';
import type { NdiVideoCommand } from '../../shared/media.ts';
import { isNewsGraphic } from '../../shared/newsSuitePalette.ts';
import type { GraphicCommand } from '../../shared/protocol.ts';
import { COMMAND_HEADER } from '../../shared/show.ts';
import { isDesktopRuntime } from '../config/index.ts';
import { answerError, type Body, bodyOf } from '../controllers/answers.ts';
import { DESKTOP_MEDIA_CONNECTIONS_ERROR } from '../middleware/AuthMiddleware.ts';
import { onceInTime } from '../middleware/inTime.ts';
import { isDesktopOperator } from '../middleware/localOperator.ts';
import type { UserRecord } from '../repositories/UserRepository.ts';
import { playsToEnd, secondsToEnd } from '../services/media/secondsToEnd.ts';
import { broadcastTokenOf, commandOf, requestedToken, targetOf } from '../services/relay/GraphicsRelay.ts';
import { userRoom } from '../socket/rooms.ts';
import { isName, LONGEST_NAME } from '../socket/shows/readings.ts';
import { asText, isRecord, recordOf } from '../utils/looseValues.ts';
import type { ServerContext } from './context.ts';
import { newsPaletteController } from './newsPalette.ts';

const FOREIGN_TEAM = 'Broadcast token does not belong to this user';

/** As large as an event of a page may be. */
const LARGEST_STATE = 1_000_000;

const LARGE = 1_000_000;

/** More than any key does. */
const LONGEST_PRESS = 500;

export function registerGraphicsUpdate(server: ServerContext): void {
  const { app, auth, hub } = server;
  const { shows, remote, rowNews } = hub;
  const play = playerOf(server);

  app.post('/api/update', async (request, response) => {
    // Who changed a row first has the desktop's controllers know of it: a key would send back what stood there before.
    const sender = isDesktopRuntime() && auth.senderOrGuest(request);
    if (sender) rowNews.now(sender.id);
    const played = play(request, response, [bodyOf(request)]);
    if (!played) return;
    // To write out megabytes once more takes as long as to relay them: others have a turn in between.
    if (Number(request.get('Content-Length')) > LARGE) await setImmediate();
    response.json({ status: 'success', state: played.commands[0], ...played.team });
  });

  app.post('/api/show/press', auth.requireAuth(), onceInTime, (request, response) => {
    const { commands, run, changes } = bodyOf(request);
    const bodies = Array.isArray(commands) ? commands.slice(0, LONGEST_PRESS).map(recordOf) : [];
    const room = userRoom(auth.getUserId(request));
    const first = commandOf(bodies[0] ?? {});
    const by = asText(run);
    const onAir = shows.of(room).air.get(itemOf(first));
    if (by && !remote.isAwaited(by) && !shows.mayPlay(room, by, first)) response.json({ status: 'stopped' });
    else if (changes && !onAir) response.json({ status: 'out' });
    else {
      if (onAir && Array.isArray(changes)) bodies[0] = changedIn(onAir, bodies[0]!, changes);
      const played = play(request, response, bodies);
      if (!played) return;
      remote.done(by);
      response.json({ status: 'success' });
    }
  });
}

/** The command with all but these values as they are on air. */
const changedIn = ({ command }: OnAir, body: Body, changes: unknown[]): Body =>
  Object.fromEntries(
    Object.entries(body).map(([name, value]) => {
      const stays = Object.hasOwn(command, name) && !changes.includes(name);
      return [name, stays ? command[name] : value];
    }),
  );

const UNNAMED = `itemId must be a number, or a text of 1 to ${LONGEST_NAME} characters`;
/** What the show can't name, no key would reach on the outputs. */
const canBeTakenOut = (command: GraphicCommand) =>
  isName(itemOf(command)) && (!playsIn(command) || itemOf(command) !== '');

interface Played {
  /** As the render pages get them. */
  commands: GraphicCommand[];
  /** Says so when the team that was named got nothing of them. */
  team: { teamError?: string };
}

/** What relays commands, all at one moment. Of commands that may not be played it relays none, and answers why. */
function playerOf(server: ServerContext) {
  const { relay, shows, desktopWork } = server.hub;
  const users = server.container.resolve('userRepository');
  const palettes = newsPaletteController(server);
  const look = server.container.resolve('lookSettings');
  const sources = server.container.resolve('tricasterConnectionService');

  /** Tells whether it got into every programme that was asked for. */
  function relayOne(command: GraphicCommand, body: Body, sender: UserRecord | undefined, by?: string): boolean {
    // The engine's own sound obeys nobody but who is signed in on this desktop.
    if (command.ndiVideo && isDesktopOperator(sender, users)) relay.raiseVideoCommand({ ...body, ...command });
    const programmes = relay.send(command, body, sender);
    const hearer = actionOf(command) ? desktopWork : shows;
    const target = targetOf(body.renderTarget);
    if (target) for (const room of programmes) hearer.hear(room, command, target, by, sender?.id);
    const clip = command.ndiVideo;
    if (sender && clip && command.hold && playsToEnd(clip)) {
      const measuring = secondsOf(clip, sender.id).catch(() => undefined); // its pages say what is wrong
      void shows.measured(userRoom(sender.id), itemOf(command), measuring);
    }
    return !(body.broadcast && requestedToken(body)) || programmes.length > 1;
  }

  /** Its row knows how long its file was when somebody last looked. */
  async function secondsOf(clip: NdiVideoCommand, account: number): Promise<number | undefined> {
    const source = sources.getConnection(Number(clip.connectionId));
    return source?.user_id === account ? secondsToEnd(source, clip) : undefined;
  }

  /** Whoever changes a graphic or takes something out need only name it: what it is, the show knows. */
  function wholeCommand(body: Body, sender: UserRecord | undefined): GraphicCommand {
    const command = commandOf(body);
    if (!sender || command.ndiVideo) return command;
    const onAir = shows.of(userRoom(sender.id)).air.get(itemOf(command))?.command;
    if (command.animation === 'animate-out') return onAir ? { ...command, ...goingOut(onAir) } : command;
    const { template = onAir?.template } = command;
    const isChange = template === onAir?.template && !onAir?.ndiVideo;
    return { ...(isChange ? { template } : coloursOf(sender.id)), ...command };
  }

  /** Controllers say which colours a graphic wears; whoever doesn't means these. */
  function coloursOf(account: number): Partial<GraphicCommand> {
    const { colors, enabled } = look.colours(account);
    return enabled && colors ? { colors } : {};
  }

  return (request: Request, response: Response, bodies: Body[]): Played | undefined => {
    const sender = server.auth.senderOrGuest(request);
    const commands = bodies.map((body) => wholeCommand(body, sender));
    if (!commands.every(canBeTakenOut)) {
      answerError(response, 400, UNNAMED);
      return undefined;
    }
    if (!isDesktopRuntime() && commands.some(({ ndiVideo }) => ndiVideo)) {
      response.status(403).set('Cache-Control', 'no-store').json(DESKTOP_MEDIA_CONNECTIONS_ERROR);
      return undefined;
    }
    try {
      for (const [at, command] of commands.entries())
        if (sender && isNewsGraphic(asText(command.template)))
          Object.assign(command, palettes.forPlayback(bodies[at]!, sender.id));
    } catch (error) {
      console.error('[NewsSuitePackage] Resolving playback colours failed:', error);
      answerError(response, 400, 'Unable to load rundown colours.');
      return undefined;
    }
    const last = commands.length - 1;
    const reached = commands.map((command, at) =>
      relayOne(command, bodies[at]!, sender, at === last ? request.get(COMMAND_HEADER) : undefined),
    );
    return { commands, team: reached.every(Boolean) ? {} : { teamError: FOREIGN_TEAM } };
  };
}

export function registerClearAll(server: ServerContext): void {
  server.app.post('/api/clear-all', onceInTime, (request, response) => {
    const sender = server.auth.senderOrGuest(request);
    console.log(`[Server] Clear all channels requested by user ${sender?.id ?? 0}`);
    server.hub.clearOutputs(sender?.id, { by: request.get(COMMAND_HEADER) });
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
      response.status(403).json({ error: FOREIGN_TEAM });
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
    const account = auth.holderOfHeader(request);
    const team = container.resolve('teamService').broadcastingTeam(account.id);
    if (team) response.json({ team });
    else response.status(404).json({ error: 'No active team found' });
  });
}
