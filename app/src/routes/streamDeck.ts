/*
 * Wires up the routes by which a Stream Deck and other outside clients run an account's graphics,
 * and turns away commands that come too late. The two profile routes need a session; the others
 * registered here take a token checked by validateStreamDeckToken. refuseLateCommands has to be
 * called before the routes it guards, since Express runs handlers in the order of registration.
 */
import type { Server } from 'node:http';
import { CALL_HEADER } from '../../shared/show.ts';
import { StreamDeckController } from '../controllers/streamDeck/StreamDeckController.ts';
import { TokenControlController } from '../controllers/streamDeck/TokenControlController.ts';
import { validateStreamDeckToken } from '../controllers/streamDeck/tokenGuard.ts';
import { StreamDeckService } from '../services/streamDeck/StreamDeckService.ts';
import { refusal } from '../utils/errors.ts';
import type { ServerContext } from './context.ts';

/** What a controller does for somebody outside comes too late once he was told that it failed. */
export function refuseLateCommands({ app, hub }: ServerContext): void {
  app.use(['/api/playlist/open', '/api/show'], (request, _response, next) => {
    const call = request.get(CALL_HEADER);
    // Requests without the header pass untouched. One with it goes on only while its call is still
    // awaited; otherwise 409 stops it before a route changes something.
    if (call && !hub.remote.isAwaited(call)) throw refusal('Nobody waits for it any more', 409);
    next();
  });
}

const CONTROLS = ['play', 'stop', 'next', 'previous', 'move-up', 'move-down', 'toggle'] as const;

export function registerStreamDeckRoutes({ app, io, auth, container, hub }: ServerContext): void {
  const users = container.resolve('userRepository');
  // A function rather than a number, because the server may not listen yet when routes are
  // registered: address() is null until then and a string for a pipe, and both give undefined.
  const boundPort = () => {
    const address = (io.httpServer as Server).address();
    return address && typeof address === 'object' ? address.port : undefined;
  };
  const deck = new StreamDeckController(new StreamDeckService(users), hub, boundPort);
  const byToken = validateStreamDeckToken(auth);

  app.get('/api/streamdeck/profile', auth.requireAuth(), deck.satelliteProfile);
  app.get('/api/streamdeck/profile/local', auth.requireAuth(), deck.localProfile);
  app.get('/api/streamdeck/brand', byToken, deck.control(null));
  // "play" becomes GET /api/streamdeck/play with the command control:play; a new entry in CONTROLS
  // gets its route the same way.
  for (const action of CONTROLS) app.get(`/api/streamdeck/${action}`, byToken, deck.control(`control:${action}`));

  const rundowns = container.resolve('playlistService');
  const outside = new TokenControlController(rundowns, container.resolve('openRundownService'), hub);
  app.get('/api/torvaconnect/playlists', byToken, outside.playlists);
  app.get('/api/torvaconnect/values', byToken, outside.values);
  app.post('/api/torvaconnect/load-playlist', byToken, outside.loadPlaylist);
  app.post('/api/torvaconnect/play', byToken, outside.play);
}
