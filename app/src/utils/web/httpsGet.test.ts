/*
 * Runs `httpsGet` against a local server whose paths redirect, announce too much or never stop
 * sending. Any other path echoes the user agent, which shows that headers arrive.
 */
import assert from 'node:assert/strict';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { after, before, test } from 'node:test';
import { httpsGet, TooLargeError } from './httpsGet.ts';

const MIB = 1024 * 1024;
let sent = 0;
const service = createServer((request, response) => {
  // One byte follows an announced 51 MiB, so the refusal has to come from the header: the body
  // never reaches the limit of 50 MiB.
  if (request.url === '/moved') response.writeHead(301, { Location: '/' }).end();
  else if (request.url === '/announced') response.writeHead(200, { 'Content-Length': 51 * MIB }).write('x');
  else if (request.url === '/endless') {
    const more = () => {
      // A false `write` still takes its chunk, hence the count after the loop; sending goes on at
      // `drain`.
      while (!response.destroyed && response.write(Buffer.alloc(MIB))) sent += 1;
      sent += 1;
    };
    response.on('drain', more);
    more();
  } else response.end(request.headers['user-agent']);
});
let url: string;
before(async () => {
  await new Promise<void>((listening) => service.listen(0, '127.0.0.1', listening));
  url = `http://127.0.0.1:${(service.address() as AddressInfo).port}`;
});
// Unfinished answers would keep the server open, so their connections are closed too.
after(() => service.close().closeAllConnections());

test('an outside answer comes whole, redirects as they are', async () => {
  assert.equal((await httpsGet(url, { 'User-Agent': 'Torva' })).body.toString(), 'Torva');
  assert.equal((await httpsGet(`${url}/moved`)).statusCode, 301);
});

test('a download ends where it gets too large, whatever was announced', async () => {
  await assert.rejects(httpsGet(`${url}/announced`), TooLargeError);
  await assert.rejects(httpsGet(`${url}/endless`), TooLargeError);
  assert.ok(sent < 100, `${sent} MiB were sent`); // up to forty may be on their way
});
