/*
 * Runs the transport against a real HTTP server on a loopback address and checks what the device
 * hears, what the caller gets and how failures are diagnosed. One server serves the file; each
 * test that needs it sets its own answer before asking, so these tests can't run at the same time.
 * The last test checks host names alone.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer, type RequestListener, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { after, before, test } from 'node:test';
import { buildTricasterNetworkDiagnostic, isPrivateNetworkHost } from './networkDiagnostics.ts';
import { fetchTricaster } from './transport.ts';

let answer: RequestListener;
let device: Server;
let url: string;
before(async () => {
  device = createServer((request, response) => answer(request, response)).listen(0, '127.0.0.2');
  await once(device, 'listening');
  url = `http://127.0.0.2:${(device.address() as AddressInfo).port}`;
});
after(() => {
  device.closeAllConnections();
  device.close();
});

test('a device gets the path and its credentials, and no redirect leads to this computer', async () => {
  const heard: unknown[] = [];
  answer = ({ url: path, headers }, response) => {
    heard.push([path, headers.authorization, headers['sec-fetch-site']]);
    response
      .writeHead(path === '/away' ? 302 : 404, { Location: 'http://localhost:9156/api/playlist' })
      .end('<b>No</b>');
  };
  // The 404 must resolve, not reject. 'admin:' has a colon and is sent as Basic; a bare 'abc'
  // below goes out as Bearer.
  const refused = await fetchTricaster({ url, auth: 'admin:' }, 'v1/dictionary?key=ddr_playlist');
  assert.deepEqual([refused.ok, refused.status, refused.text], [false, 404, '<b>No</b>']);
  await fetchTricaster({ url, auth: 'Bearer abc' }, '');
  await fetchTricaster({ url, auth: 'abc' }, '/v1/live');
  // The device hears this request, but the redirect's target is refused before anything is sent
  // there.
  await assert.rejects(fetchTricaster({ url }, '/away'), /Host is not allowed/);
  assert.deepEqual(heard, [
    ['/v1/dictionary?key=ddr_playlist', `Basic ${btoa('admin:')}`, 'cross-site'],
    ['/', 'Bearer abc', 'cross-site'],
    ['/v1/live', 'Bearer abc', 'cross-site'],
    ['/away', undefined, 'cross-site'],
  ]);
  await assert.rejects(fetchTricaster({ url: 'http://127.0.0.1:1' }, '/'), { statusCode: 400 });
});

test('a long answer is cut, and a silent device is told from one that is away', async () => {
  answer = (_request, response) => response.end(Buffer.alloc(100_000));
  const cut = await fetchTricaster({ url }, '/', { maxBytes: 70_000 });
  assert.ok(cut.truncated && cut.buffer.length <= 70_000);

  // Headers and a first piece arrive but the answer never ends, so the silence falls in the middle
  // of the body.
  answer = (_request, response) => response.write('the beginning');
  const silent = await fetchTricaster({ url, source_type: 'media_server' }, '/', { timeoutMs: 100 }).catch(
    (error) => error,
  );
  const timeOut = buildTricasterNetworkDiagnostic(silent)!;
  assert.deepEqual([timeOut.status, timeOut.body.code, timeOut.body.host], [504, 'MEDIA_SERVER_TIMEOUT', '127.0.0.2']);
  const away = await fetchTricaster({ url: 'http://127.0.0.2:1' }, '/').catch((error) => error);
  assert.deepEqual(buildTricasterNetworkDiagnostic(away)?.body.code, 'TRICASTER_UNREACHABLE');
  assert.equal(buildTricasterNetworkDiagnostic(new Error('a bug')), null);
});

test('what is given up is taken back, and nothing of it reaches the device later', async () => {
  // A socket's 'close' event passes true when it closed through an error, as a reset causes, and
  // false after an ordinary end.
  const ended = new Promise((resolve) => {
    answer = ({ socket }) => socket.once('close', resolve);
  });
  await assert.rejects(fetchTricaster({ url }, '/', { timeoutMs: 100 }));
  assert.equal(await ended, true, 'its connection was closed, but not reset');
});

test('hosts of a local network are known by their names and addresses', () => {
  // Both lists hold neighbours at the borders of the ranges, such as 172.31 and 172.32.
  const local = ['10.1.2.3', '172.31.0.1', '100.64.0.1', '169.254.1.1', '[fd00::1]', 'fe80::1', 'mixer', 'Mixer.local'];
  const wide = ['172.32.0.1', '100.128.0.1', '127.0.0.2', '2001:db8::1', 'example.com', ''];
  assert.deepEqual(local.filter(isPrivateNetworkHost), local);
  assert.deepEqual(wide.filter(isPrivateNetworkHost), []);
});
