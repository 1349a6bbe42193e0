import assert from 'node:assert/strict';
import type { lookup } from 'node:dns';
import { createServer, type RequestListener } from 'node:http';
import type { AddressInfo } from 'node:net';
import { networkInterfaces } from 'node:os';
import { after, test } from 'node:test';
import { createGzip } from 'node:zlib';
import { Agent } from 'undici';
import { applySvtTablatjanstenDefaults, fetchSource, type Network } from './fetchSource.ts';
import { isLocalAddress, publicLookup, refuseLocalHost } from './publicNetwork.ts';

/** A network where 127.0.0.1 stands for the world outside, and `inner.test` leads to this computer beside it. */
const isLocal = (address: string) => address !== '127.0.0.1' && isLocalAddress(address);
const names: Record<string, string[]> = { 'feed.test': ['127.0.0.1'], 'inner.test': ['127.0.0.1', '::ffff:10.0.0.1'] };
const resolve = ((name: string, _options: unknown, done: (error: null, found: unknown) => void) =>
  done(
    null,
    names[name]?.map((address) => ({ address, family: address.includes(':') ? 6 : 4 })),
  )) as unknown as typeof lookup;
const dispatcher = new Agent({ connect: { lookup: publicLookup(isLocal, resolve) } });
const network: Network = { dispatcher, refuse: (url) => refuseLocalHost(url, isLocal) };
after(() => dispatcher.destroy());

const limits = { milliseconds: 60_000, bytes: 64 * 1024, userAgent: 'Torva/Test' };
const ask = (url: string, key: string | null = null, more = {}) =>
  fetchSource({ url, key }, { ...limits, ...more }, network);

async function serve(answer: RequestListener): Promise<number> {
  const server = createServer(answer);
  after(() => server.close().closeAllConnections());
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening));
  return (server.address() as AddressInfo).port;
}

test('local addresses are known in every form', () => {
  const local = ['0.0.0.0', '10.1.2.3', '127.0.0.1', '169.254.169.254', '172.20.0.1', '192.168.1.5'];
  const local6 = ['::', '::1', 'fc00::1', 'fdff::1', 'fe80::1%eth0', 'febf::1', '::ffff:10.0.0.1', '::ffff:7f00:1'];
  const own = Object.values(networkInterfaces()).flatMap((entries) => entries?.map(({ address }) => address) ?? []);
  const handsOutCredentials = ['100.64.0.1', '100.100.100.200', '192.0.0.192'];
  const behindVpn = ['198.18.0.1', '198.19.255.254'];
  const dressed = ['2002:a00:1::', '64:ff9b::a00:1', '64:ff9b::7f00:1'];
  for (const address of [...local, ...local6, ...handsOutCredentials, ...behindVpn, ...dressed, ...own])
    assert.ok(isLocalAddress(address), address);
  for (const address of [
    '172.32.0.1',
    '198.20.0.1',
    '8.8.8.8',
    '2001:db8::1',
    'fec0::1',
    '::ffff:8.8.8.8',
    '64:ff9b::808:808',
  ]) {
    assert.ok(!isLocalAddress(address), address);
  }
});

test('what leads to this computer or its network is refused before a connection', async () => {
  const port = await serve((request, response) => {
    response.writeHead(302, { Location: new URL(request.url!, 'http://x').searchParams.get('to')! }).end();
  });
  const refused: [string, string][] = [
    ['http://me:secret@localhost:1/', 'Host is not allowed'],
    ['http://0x7f.0.0.2/', 'Host is not allowed'],
    ['http://[::1]/', 'Host is not allowed'],
    ['http://[::ffff:192.168.0.1]/', 'Host is not allowed'],
    ['http://inner.test/', 'Host is not allowed'],
    ['ftp://feed.test/', 'Only http/https URLs are supported'],
    ['feed.test', 'Invalid URL'],
  ];
  for (const [url, message] of refused) {
    await assert.rejects(ask(url), { message, statusCode: 400 }, url);
    if (url === 'feed.test') continue;
    const redirect = `http://127.0.0.1:${port}/?to=${encodeURIComponent(url)}`;
    await assert.rejects(ask(redirect), { message, statusCode: 400 }, redirect);
  }
  await assert.rejects(ask(`http://127.0.0.1:${port}/?to=/round`), /Too many redirects/);
});

test('the key goes to the source and to no other origin', async () => {
  const seen: (string | undefined)[] = [];
  const note: RequestListener = (request, response) => {
    seen.push(`${request.url} ${request.headers.authorization}`);
    response.end('{}');
  };
  const other = await serve(note);
  const port = await serve((request, response) => {
    const here = request.url?.startsWith('/here');
    if (here || request.url?.startsWith('/away')) {
      seen.push(request.headers.authorization);
      response.writeHead(307, { Location: here ? '/there' : `http://127.0.0.1:${other}/` }).end();
    } else note(request, response);
  });
  await ask(`http://127.0.0.1:${port}/here`, ' BEARER secret ');
  await ask(`http://127.0.0.1:${port}/away`, 'secret');
  await ask(`http://feed.test:${port}/?auth=own&a=b`, 'secret');
  assert.deepEqual(seen, [
    'Bearer secret',
    '/there Bearer secret',
    'Bearer secret',
    '/ undefined',
    '/?auth=own&a=b Bearer secret',
  ]);
  await assert.rejects(ask(`http://me:hidden@feed.test:${port}/`), (error: Error) => !/hidden/.test(error.message));
  await assert.rejects(ask(`http://feed.test:${port}/`, 'hid\nden'), (error: Error) => !/den/.test(error.message));
});

test('an endless body, also one that only inflates, is cut at the cap', async () => {
  const zeros = Buffer.alloc(16 * 1024);
  const port = await serve((request, response) => {
    const packed = request.url === '/packed';
    if (packed) response.setHeader('Content-Encoding', 'gzip');
    const out = packed ? createGzip() : response;
    if (packed) (out as ReturnType<typeof createGzip>).pipe(response);
    const pour = () => {
      if (response.destroyed) return;
      if (out.write(zeros)) setImmediate(pour);
      else out.once('drain', pour);
    };
    pour();
  });
  for (const path of ['/', '/packed']) {
    const { body, truncated } = await ask(`http://127.0.0.1:${port}${path}`);
    assert.ok(truncated, path);
    assert.ok(body.length > 0 && body.length <= limits.bytes, `${path} ${body.length}`);
  }
});

test('a source that stalls, at the start or within its body, ends in a time-out', async () => {
  const port = await serve((request, response) => {
    if (request.url === '/body') response.write('{');
  });
  for (const path of ['/', '/body']) {
    const asked = ask(`http://127.0.0.1:${port}${path}`, null, { milliseconds: 100 });
    await assert.rejects(asked, { message: 'Request timed out', statusCode: 504 });
  }
});

test('the schedule service gets the parameters it needs', () => {
  const url = new URL('https://api.svt.se/tablatjansten/?channels=SVT2');
  applySvtTablatjanstenDefaults(url, new Date(2026, 0, 5));
  assert.equal(url.search, '?channels=SVT2&from=2026-01-05&format=json');
});
