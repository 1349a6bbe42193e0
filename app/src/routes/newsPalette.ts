/*
 * Reads and saves the news suite colours and spreads each change. A signed-in user goes through
 * the controller, which is given a `publish` function for telling pages, open rundowns and
 * outputs; an output reads the colours with a token in its address instead of a session. `publish`
 * reaches the account's own room and those of the teams it owns.
 */
import type { NewsSuitePalette } from '../../shared/newsSuitePalette.ts';
import { answering } from '../controllers/answers.ts';
import { NewsSuitePackageController } from '../controllers/rundown/NewsSuitePackageController.ts';
import { resolveFontUserIdFromToken } from '../middleware/outputOwner.ts';
import { teamRoom, userRoom } from '../socket/rooms.ts';
import { refusal } from '../utils/errors.ts';
import type { ServerContext } from './context.ts';

export function newsPaletteController({ io, hub, container }: ServerContext): NewsSuitePackageController {
  const openRundowns = container.resolve('openRundownService');
  /** Tells the account's pages and the outputs of the teams it owns. */
  function publish(colours: NewsSuitePalette, userId: number, playlistId: number | null = null): void {
    // A palette for one playlist does not mark the account's open rundowns as changed; only the
    // account-wide one, with null, does.
    if (playlistId === null) openRundowns.changed(userId);
    const change = { colours, playlistId };
    // With playlistId 12 the test picks graphics whose newsSuitePlaylistId is 12; with null it
    // picks those that hold null, and undefined does not count as null.
    const dress = (room: string) =>
      hub.shows.dress(room, { newsSuitePalette: colours }, (graphic) => graphic.newsSuitePlaylistId === playlistId);
    hub.emitToUser('news-suite-package:change', change, userId);
    dress(userRoom(userId));
    for (const team of container.resolve('teamService').getUserTeams(userId)) {
      // A plain member's colours stay out of a team that someone else owns, and without a
      // broadcast token there is no room to address.
      if (team.role !== 'owner' || !team.broadcast_token) continue;
      io.to(teamRoom(team.broadcast_token)).emit('news-suite-package:change', change);
      dress(teamRoom(team.broadcast_token));
    }
  }
  return new NewsSuitePackageController(container.resolve('database'), openRundowns, publish);
}

export function registerNewsPaletteRoutes(server: ServerContext): void {
  const { app, auth } = server;
  const palettes = newsPaletteController(server);

  app.get('/api/settings/news-suite-package', auth.requireAuth(), palettes.get);
  app.post('/api/settings/news-suite-package', auth.requireAuth(), palettes.save);
  const byToken = answering(
    'error',
    (request, ...rest) => {
      const userId = resolveFontUserIdFromToken(String(request.params.token), server.container);
      if (!userId) throw refusal('Invalid render token.', 404);
      // `reading` makes a handler for the token's account, which then runs with the same request
      // and response.
      return palettes.reading(userId)(request, ...rest);
    },
    {
      logged: '[NewsSuitePackage] Resolving render package failed:',
      otherwise: 'Unable to load render package colours.',
    },
  );
  app.get('/api/render-settings/news-suite-package/:token', byToken);
}
