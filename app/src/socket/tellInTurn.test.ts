/*
 * Checks against a real local server how long messages are spread over pages of one room, by
 * WebSocket and by polling. Every page that connects gets the same room, and a listener on the
 * engine notes the turn in which each long message is flushed. Both tests read these notes from
 * the shared `told`, so they must run one after the other.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer, get, type IncomingMessage } from 'node:http';
import { text } from 'node:stream/consumers';
import { after, test } from 'node:test';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { Server } from 'socket.io';
import { io as connect } from 'socket.io-client';
import { portOf } from '../listening.ts';
import type { HubServer } from './hubState.ts';
import { tellInTurn } from './tellInTurn.ts';

const server = createServer().listen(0, '127.0.0.1');
await once(server, 'listening');
const url = `http://127.0.0.1:${portOf(server)}`;
const hub = new Server(server) as HubServer;
hub.on('connection', (page) => tellInTurn(page, 'one account'));
after(() => {
  hub.close();
  server.closeAllConnections();
});

/** In which turn of the loop each long message went to a page. */
const told: number[] = [];
let turn = 0;
hub.engine.on('flush', (_page: unknown, messages: { data?: string }[]) => {
  if (!messages.some(({ data = '' }) => data.length > 100_000)) return;
  told.push(turn);
  // Holds the loop for 25 ms per long message: five pages cost at least 125 ms of work.
  for (const start = performance.now(); performance.now() < start + 25; );
});

test('what takes long to tell many pages leaves room for everybody else in between', async () => {
  const pages = Array.from({ length: 5 }, () => connect(url, { transports: ['websocket'], forceNew: true }));
  await Promise.all(pages.map((page) => once(page as never, 'connect')));
  const heard = Promise.all(pages.map((page) => once(page as never, 'render:reload')));
  hub.emit('render:reload', 'x'.repeat(200_000) as never);
  for (; told.length < pages.length; turn += 1) await nextTurn();
  await heard;
  for (const page of pages) page.disconnect();
  // Turns 0, 1, 1, 2, 3 would leave four in the set and fail.
  assert.equal(new Set(told).size, pages.length);
});

test('of one room, a page without WebSocket gets its copy when the one before has been taken', async () => {
  const channel = `${url}/socket.io/?EIO=4&transport=polling`;
  const open = async () => {
    // The handshake puts a packet type digit before its JSON.
    const { sid } = JSON.parse((await (await fetch(channel)).text()).slice(1));
    // 40 joins the default namespace; the answer is fetched next, so that the later poll isn't
    // spent on it.
    await fetch(`${channel}&sid=${sid}`, { method: 'POST', body: '40' });
    await (await fetch(`${channel}&sid=${sid}`)).text();
    return `${channel}&sid=${sid}`;
  };
  const pages = await Promise.all([open(), open()]);
  told.length = 0;
  hub.emit('render:reload', 'x'.repeat(20_000_000) as never);
  const answers = pages.map(async (page) => (await once(get(page), 'response')) as [IncomingMessage]);
  const [first] = await Promise.race(answers);
  // The first answer's body is still unread and too large for the buffers, so it stays open and
  // the second page must keep waiting.
  for (let turns = 0; turns < 100; turns += 1) await nextTurn();
  assert.equal(told.length, 1);
  await text(first);
  const all = await Promise.all(answers);
  const [second] = all.find(([answer]) => answer !== first)!;
  assert.ok((await text(second)).length > 20_000_000);
});
