import type { Server as HttpServer } from 'node:http';
import type { Server, Socket } from 'node:net';
import { isOwnAddress } from './utils/web/ownAddress.ts';

/** A browser opens seven for a page. */
const MOST_OF_ONE_COMPUTER = 100;
const MOST_OF_ALL = 1000;

/**
 * Each connection may hold megabytes that never become a request, and a handle that files need as well: thousands of
 * them would end a desktop, and its show. Pages of the desktop itself always get in.
 */
export function limitConnections(server: Server): void {
  const open = new Map<string, number>();
  let all = 0;
  const count = (computer: string, one: 1 | -1) => {
    const own = (open.get(computer) ?? 0) + one;
    if (own > 0) open.set(computer, own);
    else open.delete(computer);
    all += one;
  };
  server.on('connection', (connection: Socket) => {
    const computer = connection.remoteAddress ?? '';
    if (isOwnAddress(computer)) return;
    if (all >= MOST_OF_ALL || (open.get(computer) ?? 0) >= MOST_OF_ONE_COMPUTER) {
      connection.destroy();
      return;
    }
    count(computer, 1);
    connection.once('close', () => count(computer, -1));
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
