/*
 * Checks that a stranger who leaves, doesn't read or never finishes sending can't keep the line
 * from others. Raw sockets play these strangers under made-up addresses, then an ordinary request
 * must come through with its whole answer; if the line is blocked, it hangs until the test times
 * out. No sign-in is mounted, so every caller is a stranger.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer } from 'node:http';
import { type AddressInfo, connect } from 'node:net';
import { after, before, mock, test } from 'node:test';
import express from 'express';
import { neverGiveUp, PATIENCE_MS } from '../../../tests/support/patience.ts';
import { answerInTurn } from '../answerInTurn.ts';
import { LONGEST_READING_MS, strangersInLine } from './strangersInLine.ts';
import { upload } from './uploads.ts';

/** More than a connection holds for somebody who doesn't read. */
const LONG = Buffer.alloc(20_000_000);

/**
 * Lets the header that `sendFrom` adds set `request.ip`, though all connections come from
 * 127.0.0.1.
 */
const app = express().set('trust proxy', 'loopback');
app.get('/list', strangersInLine);
app.use('/upload', upload('font'));
app.use((request, response) => {
  const answer = () => response.send(LONG);
  // Slow answers begin only once their caller is gone. On a socket already destroyed `close` might
  // not come again, so that one is answered at once.
  if (request.query.slow && !request.socket.destroyed) request.socket.once('close', answer);
  else answer();
});
const server = createServer(app);
answerInTurn(server);
before(() => {
  neverGiveUp({ mock }, LONGEST_READING_MS); // so whoever is held up by somebody is that for ever
  return once(server.listen(0, '127.0.0.1'), 'listening');
});
after(() => {
  server.closeAllConnections();
  server.close();
});

const ask = async (path: string) => {
  const { port } = server.address() as AddressInfo;
  const answer = await fetch(`http://127.0.0.1:${port}${path}`);
  assert.equal((await answer.arrayBuffer()).byteLength, LONG.length, path);
};
const sendFrom = async (computer: string, request: string) => {
  const connection = connect((server.address() as AddressInfo).port, '127.0.0.1').on('error', () => {});
  const begun = once(server, 'request');
  // Puts both headers before every blank line, so each of two requests in one text gets them.
  connection.write(request.replaceAll('\n\n', `\nHost: a\nX-Forwarded-For: ${computer}\n\n`).replaceAll('\n', '\r\n'));
  await begun;
  return connection;
};
const askTwice = (computer: string, path: string) => sendFrom(computer, `GET ${path} HTTP/1.1\n\n`.repeat(2));
const TWO_COMPUTERS = ['192.0.2.1', '192.0.2.2'];

for (const path of ['/list', '/upload']) {
  test(`${path}: strangers who go before their answers hold up nobody`, { timeout: PATIENCE_MS }, async () => {
    for (const computer of TWO_COMPUTERS) (await askTwice(computer, `${path}?slow=1`)).destroy();
    await ask(path);
    await ask(path); // their second ones had their turn in between
  });
  test(`${path}: strangers who never read their answers hold up nobody`, { timeout: PATIENCE_MS }, async () => {
    for (const computer of TWO_COMPUTERS) await askTwice(computer, path);
    await ask(path);
  });
}

test('a stranger whose upload never ends holds up nobody', { timeout: PATIENCE_MS }, async () => {
  const type = 'Content-Type: multipart/form-data; boundary=x';
  // Only 3 of the announced 1000 bytes are sent, so the form stays unfinished while its connection
  // is open.
  await sendFrom('192.0.2.3', `POST /upload HTTP/1.1\n${type}\nContent-Length: 1000\n\n--x`);
  await ask('/upload');
});
