/*
 * Checks how sendBytes and a shared transcode behave when one side breaks off. A small Express
 * server supplies real requests and responses: one whose client has already left, and one whose
 * file ends too early.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer, get } from 'node:http';
import type { AddressInfo } from 'node:net';
import { Readable } from 'node:stream';
import { after, before, mock, test } from 'node:test';
import express, { type Request, type Response } from 'express';
import { sharedRun } from '../../services/media/SharedRun.ts';
import { sendBytes } from './sendFile.ts';

const app = express();
const server = createServer(app);
before(() => once(server.listen(0, '127.0.0.1'), 'listening'));
after(() => server.close());

/** Somebody who has left before his answer could begin. */
async function leaver(): Promise<[Request, Response]> {
  const asked = new Promise<[Request, Response]>((resolve) => {
    app.get('/', (request, response) => resolve([request, response]));
  });
  // Has a connection of its own, and its error is swallowed because destroying the call raises one
  // that would otherwise fail the test.
  const call = get({ port: (server.address() as AddressInfo).port, agent: false }).on('error', () => {});
  const [request, response] = await asked;
  call.destroy();
  // Waits until the server has noticed the departure; only then is the response destroyed, as the
  // test needs it.
  await once(response, 'close');
  return [request, response];
}

test('for somebody who has left no file is opened, and no transcode goes on', async () => {
  const [request, response] = await leaver();
  const read = mock.fn();
  sendBytes(request, response, { path: 'clip.mp4', size: 10 }, read as never);
  assert.equal(read.mock.callCount(), 0);

  // The source has no duration, so this run never ends by itself and can settle only by being
  // stopped.
  const endless = ['-f', 'lavfi', '-i', 'testsrc2=size=64x36', '-f', 'webm', 'pipe:1'];
  const { run } = sharedRun({ path: 'clip.mov', size: 10, changedAt: new Date() }, endless, {
    name: 'a test',
    mode: 'a test',
  });
  run.join(response);
  assert.equal((await run.ended).stopped, true);
});

test('whoever copies a file that becomes shorter meanwhile is told at once that it broke off', async () => {
  app.get('/short', (request, response) => {
    // Promises 10 bytes and delivers 4. The connection must be cut, so that fetch rejects instead
    // of waiting for the other 6.
    sendBytes(request, response, { path: 'clip.mp4', size: 10 }, () => Readable.from([Buffer.alloc(4)]));
  });
  const { port } = server.address() as AddressInfo;
  const copy = fetch(`http://127.0.0.1:${port}/short`).then((answer) => answer.arrayBuffer());
  await assert.rejects(copy);
});
