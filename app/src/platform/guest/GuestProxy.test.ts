/*
 * Runs the proxy in front of small servers on this computer and asks it as a browser would: with
 * whole addresses for plain HTTP, with CONNECT for tunnels. One test is about localhost names and
 * the headers left out on the way, the other about answers that Node reads but can't simply pass
 * on.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer, request } from 'node:http';
import { type AddressInfo, createServer as createRawServer } from 'node:net';
import { networkInterfaces } from 'node:os';
import { test } from 'node:test';
import { openGuestProxy } from './GuestProxy.ts';

/**
 * Without IPv6 only one address is left, and the loop below runs for that one alone.
 */
const LOOPBACK = Object.values(networkInterfaces())
  .flatMap((found) => found ?? [])
  .map(({ address }) => address)
  .filter((address) => ['127.0.0.1', '::1'].includes(address));

test('a program of this computer is reached by its name, on whichever address it listens, in nobody else’s name', async (t) => {
  for (const address of LOOPBACK) {
    const program = createServer(({ headers }, response) => {
      // A 400 tells that the forwarding header came through, or that an ordinary one was lost with
      // it.
      response.writeHead(headers['x-forwarded-for'] || !headers.accept ? 400 : 200).end();
    });
    await once(program.listen(0, address), 'listening');
    const { port } = program.address() as AddressInfo;
    const proxy = await openGuestProxy((_address, to) => to === port);
    t.after(() => {
      proxy.close();
      program.close();
      program.closeAllConnections();
    });
    for (const host of [`localhost:${port}`, `film.localhost:${port}`]) {
      const headers = { Accept: '*/*', 'X-Forwarded-For': '192.0.2.1' };
      const plain = request({ port: proxy.port, path: `http://${host}/`, headers }).end();
      const [answer] = await once(plain, 'response');
      assert.equal(answer.resume().statusCode, 200, `${host} on ${address}`);
      const tunnel = request({ port: proxy.port, method: 'CONNECT', path: host }).end();
      const [{ statusCode }, socket] = await once(tunnel, 'connect');
      socket.destroy();
      assert.equal(statusCode, 200, `a tunnel to ${host} on ${address}`);
    }
  }
});

test('a server that says what none may ends its own answer and nothing else', async (t) => {
  // writeHead throws at 099, and 101 arrives as an upgrade: both destroy the response. The Trailer
  // header is dropped before writeHead, so the third answer passes with its 200.
  const heads: [head: string, outcome: number | 'refused'][] = [
    ['099 Odd\r\nContent-Length: 2', 'refused'],
    ['101 Odd\r\nConnection: upgrade\r\nUpgrade: odd', 'refused'],
    ['200 OK\r\nTrailer: Odd\r\nContent-Length: 2', 200],
  ];
  for (const [head, outcome] of heads) {
    const server = createRawServer((socket) => {
      socket.on('error', () => {}).once('data', () => socket.end(`HTTP/1.1 ${head}\r\n\r\nok`));
    });
    await once(server.listen(0, '127.0.0.1'), 'listening');
    const proxy = await openGuestProxy(() => true);
    t.after(() => {
      proxy.close();
      server.close();
    });
    const { port } = server.address() as AddressInfo;
    const asked = request({ port: proxy.port, path: `http://127.0.0.1:${port}/`, agent: false }).end();
    // A destroyed response makes the request emit an error, on which once rejects: that counts as
    // refused.
    const answered = once(asked, 'response').then(
      ([answer]) => answer.resume().statusCode,
      () => 'refused',
    );
    assert.equal(await answered, outcome, head);
  }
});
