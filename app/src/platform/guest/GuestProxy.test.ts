import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer, request } from 'node:http';
import type { AddressInfo } from 'node:net';
import { networkInterfaces } from 'node:os';
import { test } from 'node:test';
import { openGuestProxy } from './GuestProxy.ts';

const LOOPBACK = Object.values(networkInterfaces())
  .flatMap((found) => found ?? [])
  .map(({ address }) => address)
  .filter((address) => ['127.0.0.1', '::1'].includes(address));

test('a program of this computer is reached by its name, on whichever address it listens', async (t) => {
  for (const address of LOOPBACK) {
    const program = createServer((_request, response) => response.end('here'));
    await once(program.listen(0, address), 'listening');
    const { port } = program.address() as AddressInfo;
    const proxy = await openGuestProxy((_address, to) => to === port);
    t.after(() => {
      proxy.close();
      program.close();
      program.closeAllConnections();
    });
    for (const host of [`localhost:${port}`, `film.localhost:${port}`]) {
      const plain = request({ port: proxy.port, path: `http://${host}/` }).end();
      const [answer] = await once(plain, 'response');
      assert.equal(answer.resume().statusCode, 200, `${host} on ${address}`);
      const tunnel = request({ port: proxy.port, method: 'CONNECT', path: host }).end();
      const [{ statusCode }, socket] = await once(tunnel, 'connect');
      socket.destroy();
      assert.equal(statusCode, 200, `a tunnel to ${host} on ${address}`);
    }
  }
});
