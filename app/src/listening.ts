import type { Server as HttpServer } from 'node:http';
import { createServer, type Server as NetServer } from 'node:net';
import { isDesktopRuntime } from './config/index.ts';
import { codeOf } from './utils/errors.ts';

const LOOPBACK = '127.0.0.1';
const ANSWERED_THERE_TOO = new Set(['0.0.0.0', '::', 'localhost', LOOPBACK]);

function listen(server: NetServer, port: number, host: string): Promise<void> {
  return new Promise((resolve, reject) => {
    server.once('error', reject);
    server.listen(port, host, () => {
      // Once it listens, a later error must not vanish into a promise that is already settled.
      server.off('error', reject);
      resolve();
    });
  });
}

/**
 * Gives 0 while the server isn't listening or when it listens on a pipe.
 */
export const portOf = (server: NetServer): number => {
  const address = server.address();
  return typeof address === 'object' && address ? address.port : 0;
};

/** Listens on the address asked for; the desktop's own pages always find the server on 127.0.0.1. */
export async function openDoors(server: HttpServer, port: number, host: string): Promise<void> {
  await listen(server, port, host);
  if (!isDesktopRuntime() || ANSWERED_THERE_TOO.has(host)) return;
  const loopbackDoor = createServer((connection) => server.emit('connection', connection));
  try {
    // Asks for the real port, since `port` may be 0.
    await listen(loopbackDoor, portOf(server), LOOPBACK);
  } catch (error) {
    // Frees the first port, so that a retry with port 0 can be given another.
    await new Promise((closed) => server.close(closed));
    // any port was fine, and this one is taken there
    if (port === 0 && codeOf(error) === 'EADDRINUSE') return openDoors(server, port, host);
    throw error;
  }
  server.once('close', () => loopbackDoor.close());
}
