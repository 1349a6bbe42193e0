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
