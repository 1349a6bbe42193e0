/*
 * Passes requests for the music network to the hub's handler, or answers 404 where the hub has
 * none.
 */
import type { RequestHandler } from 'express';
import type { ServerContext } from './context.ts';

const ROOT = '/api/music-network';

/** Where the music players of other desktops come in. */
export function registerMusicNetwork({ app, hub }: ServerContext): void {
  // Read once, so the hub must have its music network before the routes are registered.
  const { musicNetwork } = hub.music;
  const handle: RequestHandler = (request, response) => {
    if (musicNetwork) musicNetwork.handle(request, response);
    else response.status(404).json({ error: 'LAN music access requires Torva Desktop' });
  };
  app.get(`${ROOT}/info`, handle);
  app.post([`${ROOT}/connect`, `${ROOT}/rpc`], handle);
  // Catches other methods and deeper paths.
  app.use(ROOT, handle);
}
