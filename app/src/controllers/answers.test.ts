import assert from 'node:assert/strict';
import { once } from 'node:events';
import type { AddressInfo } from 'node:net';
import { after, before, mock, test } from 'node:test';
import express from 'express';
import { ErrorHandler } from '../middleware/ErrorHandler.ts';
import { refusal } from '../utils/errors.ts';
import { answering, type Handler, plainly, refusing, telling } from './answers.ts';

const failing =
  (error: Error): Handler =>
  () =>
    Promise.reject(error);
const broken = new Error('no such table');
const app = express();
app.get('/refused', refusing('message', failing(refusal('Not yours', 403))));
app.get('/passed-on', refusing('message', failing(broken)));
app.get('/told', answering('error', failing(broken)));
app.get('/reworded', answering('error', failing(broken), { logged: '[Desk] Saving failed:', otherwise: 'Not saved' }));
app.get('/refused-too', answering('error', failing(refusal('Too large', 413)), { otherwise: 'Not saved' }));
const noRoom = Object.assign(new Error('ENOSPC: no space left on device, write'), { code: 'ENOSPC', syscall: 'write' });
const plain = (error: Error) => telling({ tell: (failure) => plainly(failure, 'Not copied') }, failing(error));
app.get('/plain', plain(broken));
app.get('/no-room', plain(noRoom));
app.get(
  '/begun',
  answering('error', (_request, response) => {
    response.write('{"rows":[');
    throw broken;
  }),
);
app.use(ErrorHandler.handle());
const server = app.listen(0, '127.0.0.1');
before(() => once(server, 'listening'));
after(() => server.close());

const get = (path: string) => fetch(`http://127.0.0.1:${(server.address() as AddressInfo).port}${path}`);

test('a failure is answered in the words of its area, and logged where somebody has to look', async () => {
  const logged = mock.method(console, 'error', () => {});
  const answers: [string, number, object][] = [
    ['/refused', 403, { status: 'error', message: 'Not yours' }],
    ['/passed-on', 500, { error: 'no such table' }],
    ['/told', 500, { status: 'error', error: 'no such table' }],
    ['/reworded', 500, { status: 'error', error: 'Not saved' }],
    ['/refused-too', 413, { status: 'error', error: 'Too large' }],
    ['/plain', 500, { error: 'Not copied' }],
    ['/no-room', 500, { error: 'The disk of this computer is full' }],
  ];
  for (const [path, status, body] of answers) {
    const response = await get(path);
    assert.deepEqual([response.status, await response.json()], [status, body], path);
  }
  const tags = logged.mock.calls.map((call) => call.arguments[0]);
  assert.deepEqual(tags, ['[Error]', '[Error]', '[Desk] Saving failed:']);
});

test('an answer that fails half-way breaks off, so that nobody takes it for whole', async () => {
  await assert.rejects(get('/begun').then((response) => response.text()));
});
