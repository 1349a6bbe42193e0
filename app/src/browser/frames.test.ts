import assert from 'node:assert/strict';
import { once } from 'node:events';
import http, { type IncomingMessage } from 'node:http';
import type { AddressInfo } from 'node:net';
import { after, before, test } from 'node:test';
import express from 'express';

process.env.TORVA_DESKTOP = 'true';
const { clear, close, serve, set } = await import('./frames.ts');

const app = express().get('/stream/:output', serve);
app.set('trust proxy', 'loopback');
const server = app.listen(0, '127.0.0.1');
const ownPage = { 'Sec-Fetch-Site': 'same-origin' };
before(() => server.listening || once(server, 'listening'));
after(() => {
  server.close();
  server.closeAllConnections();
});

async function open(path: string, headers: Record<string, string> = ownPage, method = 'GET'): Promise<IncomingMessage> {
  const { port } = server.address() as AddressInfo;
  const [response] = await once(http.request({ port, path, headers, method }).end(), 'response');
  return response;
}

/** Splits the stream the way a render page does. */
async function* packets(response: IncomingMessage): AsyncGenerator<[text: string, priority: number]> {
  let bytes = Buffer.alloc(0);
  for await (const chunk of response) {
    bytes = Buffer.concat([bytes, chunk]);
    while (bytes.length >= 8 && bytes.length >= 8 + bytes.readUInt32BE(0)) {
      const end = 8 + bytes.readUInt32BE(0);
      yield [bytes.subarray(8, end).toString(), bytes.readInt32BE(4)];
      bytes = bytes.subarray(end);
    }
  }
}
const next = async (stream: AsyncGenerator<[string, number]>) => (await stream.next()).value;

test('each output gets the pictures meant for it, and one empty packet when there is none', async () => {
  const first = packets(await open('/stream/1'));
  const second = packets(await open('/stream/2'));
  assert.deepEqual(
    [await next(first), await next(second)],
    [
      ['', 0],
      ['', 0],
    ],
  );
  set(Buffer.from('two'), '2', -999);
  set(Buffer.from('all'), 'both', 7);
  assert.deepEqual(
    [await next(second), await next(second), await next(first)],
    [
      ['two', -999],
      ['all', 7],
      ['all', 7],
    ],
  );
  clear();
  clear();
  assert.deepEqual(
    [await next(first), await next(second)],
    [
      ['', 0],
      ['', 0],
    ],
  );
  close();
  assert.deepEqual(await first.next(), { done: true, value: undefined });
  await second.next();
});

test('a slow page skips pictures and gets the newest', async () => {
  const response = await open('/stream/1');
  for (let number = 1; number <= 200; number += 1) {
    set(Buffer.from(`${number}`.padEnd(500_000)), '1', 0);
    await new Promise(setImmediate);
  }
  let received = 0;
  let last = '';
  for await (const [text] of packets(response)) {
    received += 1;
    last = text.trim();
    if (last === '200') break;
  }
  assert.ok(received < 150, `${received} of 200 pictures were sent`);
  close();
});

test('nobody but a render page of this desktop sees anything', async () => {
  const cases: [string, string, Record<string, string>, string?][] = [
    ['no page', '/stream/1', {}],
    ['a page of another site', '/stream/1', { 'Sec-Fetch-Site': 'cross-site' }],
    ['a name that was made to point here', '/stream/1', { ...ownPage, Host: 'evil.example' }],
    ['another computer behind a proxy', '/stream/1', { ...ownPage, 'X-Forwarded-For': '192.168.1.20' }],
    ['another output', '/stream/3', ownPage],
  ];
  for (const [who, path, headers] of cases) {
    const response = await open(path, headers);
    assert.equal(response.statusCode, 404, who);
    response.resume();
  }
  const head = await open('/stream/1', ownPage, 'HEAD');
  assert.deepEqual([head.statusCode, head.headers.allow], [405, 'GET']);
});
