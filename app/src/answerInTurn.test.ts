/*
 * Pipelines several requests in one write on a raw socket, and records when each handler begins
 * and when its response closes, to check the order that answerInTurn keeps.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer, type ServerResponse } from 'node:http';
import { type AddressInfo, connect } from 'node:net';
import { test } from 'node:test';
import { answerInTurn } from './answerInTurn.ts';

test('of requests that come together each begins after the one before, and none outlives its connection', async (t) => {
  const begun: string[] = [];
  const ended: string[] = [];
  const server = createServer(({ url = '' }, response) => {
    begun.push(url);
    response.once('close', () => ended.push(url));
    // Hands the response to the test, which alone decides when to end it.
    server.emit('begun', response);
  });
  // Comes after the handler is registered, because answerInTurn wraps the listeners that it finds.
  answerInTurn(server);
  await once(server.listen(0, '127.0.0.1'), 'listening');
  t.after(() => server.close());
  const { port } = server.address() as AddressInfo;
  const send = async (count: number) => {
    const connection = connect(port, '127.0.0.1').on('error', () => {});
    const first = once(server, 'begun') as Promise<[ServerResponse]>;
    connection.write(Array.from({ length: count }, (_, at) => `GET /${at} HTTP/1.1\r\nHost: a\r\n\r\n`).join(''));
    return { connection, first: (await first)[0] };
  };

  const { connection, first } = await send(3);
  const second = once(server, 'begun') as Promise<[ServerResponse]>;
  first.end();
  const [response] = await second;
  assert.deepEqual([begun, ended], [['/0', '/1'], ['/0']]);
  // Request /2 still waits here, so it must never reach the handler.
  connection.destroy();
  await once(response, 'close');
  assert.deepEqual(
    [begun, ended],
    [
      ['/0', '/1'],
      ['/0', '/1'],
    ],
  );

  // /0 begins and 20 wait; one more closes the connection, so begun grows from 2 to 3.
  const many = await send(30);
  await once(many.connection, 'close');
  assert.equal(begun.length, 3);
});
