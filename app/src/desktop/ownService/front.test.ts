/*
 * Opens a real loopback port and checks that plain and TLS requests are both answered on it, and
 * that plain requests are let in by their Host name alone. The HTTP server never listens itself:
 * the door hands it connections through frontOf, and its answers tell which way a request came.
 * The tests share that door, whose port is known only after the before hook.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer, get, type IncomingMessage, type RequestOptions } from 'node:http';
import https from 'node:https';
import { connect, createServer as createDoor } from 'node:net';
import { after, before, test } from 'node:test';
import type { TLSSocket } from 'node:tls';
import { portOf } from '../../listening.ts';
import { drawTlsIdentity } from './certificate.ts';
import { frontOf } from './front.ts';

const identity = drawTlsIdentity();
const server = createServer(({ socket, url }, response) => {
  response.end(`${(socket as TLSSocket).encrypted ? 'TLS' : 'plain'} ${url}`);
});
// The bare status line is enough for the client to report an upgrade with 101.
server.on('upgrade', (_request, connection) => connection.end('HTTP/1.1 101 Switching Protocols\r\n\r\n'));
const door = createDoor(frontOf(server, identity));
let port: number;
before(async () => {
  await once(door.listen(0, '127.0.0.1'), 'listening');
  port = portOf(door);
});
after(() => door.close());

type Get = (options: RequestOptions, answered: (response: IncomingMessage) => void) => ReturnType<typeof get>;

/**
 * Settles with whichever comes first: the whole answer, an upgrade or an error. Without an agent
 * each call has a connection of its own.
 */
function ask(request: Get, options: RequestOptions & { ca?: string }): Promise<{ status?: number; text: string }> {
  return new Promise((resolve, reject) => {
    const asked = request({ host: '127.0.0.1', port, agent: false, ...options }, async (response) => {
      resolve({ status: response.statusCode, text: (await response.toArray()).join('') });
    });
    asked.once('upgrade', ({ statusCode }, connection) => {
      connection.destroy();
      resolve({ status: statusCode, text: '' });
    });
    asked.once('error', reject);
  });
}

test('one port answers with TLS and without, while others there say nothing or half a word', async () => {
  const silent = connect(port, '127.0.0.1');
  const halfSecure = connect(port, '127.0.0.1').setNoDelay();
  const slow = connect(port, '127.0.0.1').setNoDelay();
  // One byte is enough to send this connection the TLS way; the rest of the handshake never
  // follows.
  halfSecure.write(Buffer.of(0x16));
  slow.write('G');
  assert.equal((await ask(get, { path: '/a' })).text, 'plain /a');
  assert.equal((await ask(https.get, { path: '/b', ca: identity.certificate })).text, 'TLS /b');
  // Completes the 'G' sent above, which the front took off and put back, so the server reads "GET
  // /c". "Connection: close" ends the stream, without which toArray would go on waiting.
  slow.write('ET /c HTTP/1.1\r\nHost: localhost\r\nConnection: close\r\n\r\n');
  assert.match((await slow.toArray()).join(''), /^HTTP\/1\.1 200 OK.*plain \/c$/s);
  for (const connection of [silent, halfSecure]) connection.destroy();
});

test('a browser that came by another name than this computer’s is refused', async () => {
  const upgrade = { Connection: 'Upgrade', Upgrade: 'websocket' };
  for (const name of [`localhost:${port}`, 'LOCALHOST', `127.0.0.1:${port}`]) {
    assert.equal((await ask(get, { headers: { Host: name } })).status, 200, name);
    assert.equal((await ask(get, { headers: { Host: name, ...upgrade } })).status, 101, name);
  }
  // Each contains a permitted name or resembles one, so a pattern not anchored at both ends would
  // let some of them in.
  for (const name of [`rebound.example:${port}`, 'localhost.example', '127.0.0.1.example', 'localhost@example']) {
    assert.equal((await ask(get, { headers: { Host: name } })).status, 421, name);
    // A refused upgrade gets no status, only a destroyed connection, which the client sees as a
    // reset.
    await assert.rejects(ask(get, { headers: { Host: name, ...upgrade } }), { code: 'ECONNRESET' }, name);
  }
});
