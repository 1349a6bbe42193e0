import type { Server as HttpServer } from 'node:http';
import type { Socket } from 'node:net';

/** How long open connections may finish what they do when the server closes. */
const CLOSING_GRACE_MS = 1500;

/**
 * Gives back what ends the server: it takes nobody any more, and after the grace it cuts who is still there. An
 * upgraded connection whose page no longer answers would keep it alive for half a minute.
 */
export function closerOf(server: HttpServer): () => Promise<void> {
  const open = new Set<Socket>();
  server.on('connection', (connection: Socket) => {
    open.add(connection);
    connection.once('close', () => open.delete(connection));
  });
  return async () => {
    const closed = new Promise((resolve) => server.close(resolve));
    server.closeIdleConnections();
    const impatience = setTimeout(() => {
      for (const connection of open) connection.destroy();
    }, CLOSING_GRACE_MS);
    await closed;
    clearTimeout(impatience);
  };
}
