import type { Server } from 'node:http';
import type { Socket } from 'node:net';

/** Nobody sends so many before the first is answered. */
const MOST_WAITING = 20;

/**
 * Requests that come together on one connection are answered one after the other. An answer that waits behind another
 * one is never told that its connection has closed: the file that it sends would stay open for ever.
 */
export function answerInTurn(server: Server): void {
  const answering = server.listeners('request');
  const waiting = new WeakMap<Socket, number>();
  const count = (connection: Socket, one: 1 | -1) => {
    const own = (waiting.get(connection) ?? 0) + one;
    waiting.set(connection, own);
    return own;
  };
  server.removeAllListeners('request').on('request', (request, response) => {
    const answer = () => {
      for (const listener of answering) Reflect.apply(listener, server, [request, response]);
    };
    if (response.socket) return answer();
    if (count(request.socket, 1) > MOST_WAITING) return void request.socket.destroy();
    response.once('socket', (connection) => {
      count(connection, -1);
      setImmediate(() => response.closed || answer());
    });
  });
}
