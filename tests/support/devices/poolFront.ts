import { EventEmitter, once } from 'node:events';
import { request as ask } from 'node:http';
import type { AddressInfo } from 'node:net';
import { pipeline } from 'node:stream';
import express, { type RequestHandler } from 'express';

export interface PoolFront {
  url: string;
  token: string;
  /** Every request in the order it came, such as "GET /stream?path=a.mp4". */
  received: string[];
  /** Tells of each as "request". */
  events: EventEmitter<{ request: [string] }>;
  /** Answers in place of the pool to addresses that hold this text, until the handler is deleted again. */
  instead: Map<string, RequestHandler>;
  close(): void;
}

/** Stands before the pool of a real desktop: notes what that is asked, and fails, hangs or lies when it is told to. */
export async function startPoolFront(
  { url: pool, token }: { url: string; token: string },
  host = '127.0.0.4',
  port = 0,
): Promise<PoolFront> {
  const front: Pick<PoolFront, 'received' | 'events' | 'instead'> = {
    received: [],
    events: new EventEmitter(),
    instead: new Map(),
  };
  const app = express();
  app.use('/api/media-server/pool', (request, response, next) => {
    const told = `${request.method} ${request.url}`;
    front.received.push(told);
    front.events.emit('request', told);
    const [, replaced] = [...front.instead].find(([part]) => request.url.includes(part)) ?? [];
    if (replaced) replaced(request, response, next);
    else next();
  });
  app.use((request, response) => {
    const { method, originalUrl, headers } = request;
    const passedOn = ask(pool + originalUrl, { method, headers }, (answer) => {
      response.writeHead(answer.statusCode!, answer.headers);
      pipeline(answer, response, () => {}); // what breaks off there does so here
    });
    passedOn.once('error', () => response.destroy());
    response.once('close', () => passedOn.destroy());
    request.pipe(passedOn);
  });
  const server = app.listen(port, host);
  await once(server, 'listening');
  const close = () => {
    server.close();
    server.closeAllConnections();
  };
  return Object.assign(front, { url: `http://${host}:${(server.address() as AddressInfo).port}`, token, close });
}
