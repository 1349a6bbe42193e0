import type { Server as HttpServer } from 'node:http';
import { createServer, type Server as NetServer, type Socket } from 'node:net';
import { isDesktopRuntime } from './config/index.ts';
import type { DatabaseService } from './database/DatabaseService.ts';
import { wakeStarter } from './ffmpeg/starter.ts';
import { codeOf } from './utils/errors.ts';

const LOOPBACK = '127.0.0.1';
const ANSWERED_THERE_TOO = new Set(['0.0.0.0', '::', 'localhost', LOOPBACK]);

function listen(server: NetServer, port: number, host: string): Promise<void> {
  return new Promise((resolve, reject) => {
    server.once('error', reject);
    server.listen(port, host, () => {
      server.off('error', reject);
      resolve();
    });
  });
}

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
    await listen(loopbackDoor, portOf(server), LOOPBACK);
  } catch (error) {
    await new Promise((closed) => server.close(closed));
    // any port was fine, and this one is taken there
    if (port === 0 && codeOf(error) === 'EADDRINUSE') return openDoors(server, port, host);
    throw error;
  }
  server.once('close', () => loopbackDoor.close());
}

/** Only some requests need these. At the start they would delay the first answer, on air hold up the outputs. */
const LATE_MODULES = ['undici', 'ajv/dist/2020.js', 'atem-connection'];
/** A desktop loads these with its first mail: hardly anybody writes from there. */
const MAIL_MODULES = ['nodemailer', 'imapflow'];

export function startTheRestAfterTheFirstAnswer(server: HttpServer, database: DatabaseService): void {
  server.once('request', (_request, response) => {
    response.once('close', () => {
      wakeStarter();
      database.waitForDiskAside();
      const late = isDesktopRuntime() ? LATE_MODULES : [...LATE_MODULES, ...MAIL_MODULES];
      void Promise.allSettled(late.map((name) => import(name)));
    });
  });
}

/** Nobody needs more. Thousands fit into one piece of the network, and all of them would begin in the same turn. */
const MOST_REQUESTS_AT_ONCE = 20;

/** What reads a connection's requests; the platform gives no other way to end in the middle of a piece. */
interface RequestParser {
  onIncoming(...request: unknown[]): number;
}
const STOP = 2;

export function limitRequestsAtOnce(server: HttpServer): void {
  server.on('connection', (connection: Socket & { parser: RequestParser }) => {
    const { parser } = connection;
    const begin = parser.onIncoming;
    let begun = 0;
    parser.onIncoming = (...request) => {
      if (begun === 0) {
        setImmediate(() => {
          begun = 0;
        });
      }
      begun += 1;
      if (begun <= MOST_REQUESTS_AT_ONCE) return begin(...request);
      connection.destroy();
      return STOP;
    };
  });
}
