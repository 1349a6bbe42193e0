/*
 * Lets a bare socket server send an answer that `fetchDirectly` rejects, then cuts the connection;
 * the process has to outlive that.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { type AddressInfo, createServer, type Socket } from 'node:net';
import { test } from 'node:test';
import { fetchDirectly } from './fetchDirectly.ts';

test('a server that breaks off an answer which was refused before ends nothing else', async () => {
  // The template joins the array with commas, so the header names gzip six times.
  const packed = `Content-Encoding: ${Array(6).fill('gzip')}`;
  const server = createServer((socket) => {
    // Only 3 of the 99 announced bytes are sent, so the answer is still open when the connection
    // is destroyed.
    socket.once('data', () => socket.write(`HTTP/1.1 200 OK\r\nContent-Length: 99\r\n${packed}\r\n\r\nabc`));
  });
  const asked = once(server, 'connection') as Promise<[Socket]>;
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const { port } = server.address() as AddressInfo;
  await assert.rejects(fetchDirectly(`http://127.0.0.1:${port}`, {}));
  const [connection] = await asked;
  connection.destroy();
  await once(server.close(), 'close');
});
