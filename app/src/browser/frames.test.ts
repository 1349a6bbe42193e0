/*
 * Streams pictures from frames.ts over a real HTTP server on a free loopback port and checks what
 * each output receives. The picture and the set of clients belong to the module and outlive a
 * test, so the first two tests end with close.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { after, before, test } from 'node:test';
import { setImmediate as turn } from 'node:timers/promises';
import { openPictures } from '../../../tests/support/webPagePictures.ts';

// Must precede the import: config/index.ts picks its data folder while it loads. A static import
// would be hoisted above this line.
process.env.TORVA_DESKTOP = 'true';
const { clear, close, serve, set } = await import('./frames.ts');

const server = createServer();
serve(server);
before(() => once(server.listen(0, '127.0.0.1'), 'listening'));
after(() => {
  close();
  server.close();
});

const url = () => `http://127.0.0.1:${(server.address() as AddressInfo).port}`;

function open(output: number) {
  const { channel, next } = openPictures(url(), output);
  return { channel, next: () => next().then(({ jpeg, priority }) => [jpeg.toString(), priority] as const) };
}

test('each output gets the pictures meant for it, and one empty packet when there is none', async () => {
  const [first, second] = [open(1), open(2)];
  const both = async () => [await first.next(), await second.next()];
  const nothing = [
    ['', 0],
    ['', 0],
  ];
  assert.deepEqual(await both(), nothing);
  // Output 1 is still on the empty packet, so nothing is sent to it and only the second is read.
  set(Buffer.from('two'), '2', -999);
  assert.deepEqual(await second.next(), ['two', -999]);
  set(Buffer.from('all'), 'both', 7);
  assert.deepEqual(await both(), [
    ['all', 7],
    ['all', 7],
  ]);
  clear();
  clear();
  assert.deepEqual(await both(), nothing);
  close();
  await Promise.all([first, second].map(({ channel }) => once(channel, 'close')));
});

test('a slow page skips pictures and gets the newest', async () => {
  const { channel, next } = open(1);
  await next();
  channel.pause();
  // Together 100 MB, more than the socket buffers take while the page is paused. The send callback
  // then stays out, the client stays blocked, and each set merely replaces the waiting picture.
  for (let number = 1; number <= 200; number += 1) {
    set(Buffer.from(`${number}`.padEnd(500_000)), '1', 0);
    await turn();
  }
  channel.resume();
  let received = 0;
  for (let last = ''; last !== '200'; received += 1) last = (await next())[0].trim();
  assert.ok(received < 150, `${received} of 200 pictures were sent`);
  close();
});

test('nobody but a render page of this desktop sees anything', async () => {
  const cases: [string, Record<string, string>][] = [
    ['no page', {}],
    ['a page of another site', { Origin: 'http://evil.example' }],
    ['a name that was made to point here', { Origin: 'http://evil.example', Host: 'evil.example' }],
    ['another computer behind a proxy', { Origin: url(), 'X-Forwarded-For': '192.168.1.20' }],
  ];
  for (const [who, headers] of cases) {
    // The upgrade is completed even for refused callers, so they can read the close code.
    const { channel } = openPictures(url(), 1, headers);
    channel.on('message', () => assert.fail(`${who} was sent something`));
    const [code] = await once(channel, 'close');
    assert.equal(code, 1008, who);
  }
});
