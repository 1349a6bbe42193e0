/*
 * Puts HTTP requests, raw sockets, page connections and signals to real server processes and
 * checks what comes back. Most of the request tests share one server, started before the first
 * test and stopped after the last. Tests that kill, signal or configure a server start their own,
 * so that the shared one lives on. Two tests near the end spawn the built program straight from
 * the shared server's folder, each with a database file of its own.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { on, once } from 'node:events';
import { symlinkSync } from 'node:fs';
import { connect, createServer } from 'node:net';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { setTimeout } from 'node:timers/promises';
import { connectPage, postJson, registerAccount } from '../support/accounts.ts';
import { PATIENCE_MS } from '../support/patience.ts';
import { startTestServer, type TestServer } from '../support/startTestServer.ts';

let server: TestServer;
before(async () => {
  server = await startTestServer();
});
after(() => server.stop());

test('what can not be answered gets its fixed answer, and the server goes on', async () => {
  const send = (path: string, init?: RequestInit) => fetch(server.url + path, init);
  const json = { 'Content-Type': 'application/json' };
  // Every request leaves while this list is being built, so they run side by side, and the loop
  // below only collects the answers in order. The oversized text is 35 MiB by itself; the two
  // quotes that JSON adds make it 36,700,162 bytes.
  const cases: [string, Promise<Response>, number, RegExp][] = [
    ['unknown route', send('/api/nothing'), 404, /^\{"error":"Not found"\}$/],
    ['wrong method', send('/api/version', { method: 'POST' }), 404, /^\{"error":"Not found"\}$/],
    [
      'malformed body',
      send('/api/update', { method: 'POST', headers: json, body: '{"password":"secret",' }),
      400,
      /^\{"error":".+"\}$/,
    ],
    ['body over the limit', postJson(`${server.url}/api/update`, 'x'.repeat(36_700_160)), 413, /too large/],
    [
      'forged token',
      send('/api/auth/me', { headers: { Cookie: 'token=abc.def.ghi' } }),
      401,
      /Authentication required/,
    ],
    ['broken percent code', send('/templates/%E0%A4%A'), 404, /Not found/],
    ['local storage on the hosted service', send('/api/media-server/pool'), 403, /DESKTOP_MEDIA_CONNECTIONS_ONLY/],
    ['music of the LAN on the hosted service', send('/api/music-network/info'), 404, /requires Torva Desktop/],
    ['missing built asset', send('/dist/assets/missing.js'), 404, /Not found/],
  ];
  for (const [what, answer, status, body] of cases) {
    assert.equal((await answer).status, status, what);
    assert.match(await (await answer).text(), body, what);
  }
  assert.equal((await send('/api/version')).status, 200);
  // The malformed body above carries this word. The search heeds case and covers all that the
  // server printed, so the word in any other message would fail here too.
  assert.ok(!server.output().includes('secret'), 'no log holds a body');
});

test('thousands of requests in one piece of the network are not begun', async () => {
  const answersTo = async (count: number) => {
    const { hostname, port } = new URL(server.url);
    const connection = connect(Number(port), hostname);
    // All requests go out in a single write: ten make 399 bytes, a thousand 38,019. Only the last
    // asks to close; without it the connection would stay open after the answers, and the wait for
    // its end would drag on.
    const requests = Array.from({ length: count }, (_, turn) => {
      const last = turn === count - 1 ? 'Connection: close\r\n' : '';
      return `GET /api/version HTTP/1.1\r\nHost: x\r\n${last}\r\n`;
    });
    // A connection that is cut off may report an error, which would end the test run if nobody
    // listened. The close event follows either way.
    connection.on('error', () => {}).write(requests.join(''));
    let text = '';
    connection.on('data', (piece) => {
      text += piece;
    });
    // cut off or ended: both refuse the rest
    await new Promise((closed) => connection.once('close', closed));
    // Splitting at n status lines gives n + 1 parts, hence the subtraction.
    return text.split('HTTP/1.1 200').length - 1;
  };
  assert.equal(await answersTo(10), 10);
  // Not even the first few of the thousand may be answered with 200.
  assert.equal(await answersTo(1000), 0);
});

test('only pages and assets leave the application folder', async () => {
  const hidden = ['database.sqlite', 'config.json', 'package.json', 'server.js', 'swagger.yaml', 'src/register.js'];
  // fetch resolves "../" and "%2e%2e" before it sends, so those paths arrive as /package.json and
  // /server.js. The one with "%2f" keeps its dots on the way to the server.
  const ways = [
    ...hidden,
    '../package.json',
    '%2e%2e/package.json',
    'templates/%2e%2e/server.js',
    'dist/..%2f..%2f..%2fserver.js',
  ];
  for (const path of ways) assert.equal((await fetch(`${server.url}/${path}`)).status, 404, path);
});

test('each kind of file carries its own caching rule', async () => {
  // Looks at the header alone, whatever the status, so a path without a file will do. It gives
  // null where the header is absent.
  const rule = async (path: string) => (await fetch(server.url + path)).headers.get('cache-control');
  assert.equal(await rule('/api/version'), 'no-cache, must-revalidate');
  assert.equal(await rule('/manifest.json'), 'no-cache, must-revalidate');
  assert.equal(await rule('/config/menuLinks.json'), 'no-cache, must-revalidate');
  assert.equal(await rule('/js/missing.js'), 'public, max-age=0');
  assert.equal(await rule('/dist/missing.js'), 'no-store');
  assert.equal(await rule('/TEMPLATES/ru3-solid/x.js'), 'no-store, no-cache, must-revalidate');
  assert.match((await rule('/downloads/missing.dmg')) ?? '', /proxy-revalidate/);
});

test('the hosted controller sends its visitors to the downloads', async () => {
  // Followed, the redirect would hide both the 302 and its location.
  const answer = await fetch(`${server.url}/controller.html`, { redirect: 'manual' });
  assert.equal(answer.status, 302);
  assert.equal(answer.headers.get('location'), 'https://localhost/dashboard#downloads');
});

test('killed in the middle of writing, it keeps all that it confirmed', async () => {
  // Both servers need the same secret, or the second would refuse the cookie that the first one
  // signed.
  const first = await startTestServer({ env: { JWT_SECRET: 'the same for both' } });
  const account = await registerAccount(first.url, 'writer@example.com');
  const confirmed: string[] = [];
  // Writes one team after another without end; the loop stops when a request fails because the
  // server is gone. A name counts as confirmed only once its answer has come, so a write cut off
  // halfway promises nothing.
  const writer = async (lane: number) => {
    for (let turn = 0; ; turn += 1) {
      const name = `team ${lane}-${turn}`;
      const answer = await postJson(`${first.url}/api/teams`, { name }, account.headers);
      if (answer.ok) confirmed.push(name);
    }
  };
  const writers = [1, 2, 3, 4].map((lane) => writer(lane).catch(() => {}));
  // Gives way to the event loop on each turn; a plain loop would keep the answers from ever
  // arriving.
  while (confirmed.length < 40) await new Promise((soon) => setImmediate(soon));
  await first.kill();
  // After this the list of confirmed names no longer grows and can be compared.
  await Promise.all(writers);

  const second = await startTestServer({ folder: first.folder, env: { JWT_SECRET: 'the same for both' } });
  const answer = await fetch(`${second.url}/api/teams`, { headers: account.headers });
  const { teams } = (await answer.json()) as { teams: { name: string }[] };
  // The comparison goes one way: a team that was stored but never confirmed may be there, a
  // confirmed one may not be lacking.
  const kept = new Set(teams.map((team) => team.name));
  assert.deepEqual(
    confirmed.filter((name) => !kept.has(name)),
    [],
  );
  await second.stop();
});

test('a termination signal ends it although pages are connected', async () => {
  const other = await startTestServer();
  const page = await connectPage(other.url);
  // Listens before the stop, so that the disconnect can't slip by unnoticed.
  const left = new Promise((done) => page.once('disconnect', done));
  await other.stop();
  await left;
  // A process that a signal killed has null here, so 0 means that it ended by itself.
  assert.equal(other.process.exitCode, 0);
});

test('a termination signal ends it although a page no longer answers', async (t) => {
  const other = await startTestServer();
  const silent = connect(Number(new URL(other.url).port), '127.0.0.1');
  t.after(() => silent.destroy());
  silent.on('error', () => {});
  // The WebSocket handshake by hand, with the 16 bytes in base64 that the protocol wants as a key.
  // No client library stands behind the socket, so nothing replies to later pings.
  const upgrade = [
    'Upgrade: websocket',
    'Connection: Upgrade',
    'Sec-WebSocket-Version: 13',
    `Sec-WebSocket-Key: ${btoa('a'.repeat(16))}`,
  ];
  silent.write(
    ['GET /socket.io/?EIO=4&transport=websocket HTTP/1.1', 'Host: localhost', ...upgrade, '', ''].join('\r\n'),
  );
  assert.match(String(await once(silent, 'data')), /101 Switching Protocols/);
  // Keeps this process waiting until the other has exited. The 101 had to come first, so that the
  // signal meets a page that is already connected.
  other.process.ref();
  other.process.kill('SIGTERM');
  // The channel by itself gives such a page half a minute. The server would be killed before that.
  assert.deepEqual(await once(other.process, 'exit'), [0, null]);
  await other.stop();
});

test('a failure that nobody foresaw is told, and ends nobody else’s show', async (t) => {
  // Loaded into the server ahead of its own code. The signal then makes a rejection that nobody
  // handles, which by default ends a Node process. It is percent-encoded because NODE_OPTIONS is
  // split at spaces.
  const failing = "process.on('SIGUSR2', () => Promise.reject(new Error('odd request')))";
  const env = { NODE_OPTIONS: `--import=data:text/javascript,${encodeURIComponent(failing)}` };
  const other = await startTestServer({ env });
  t.after(other.stop);
  other.process.kill('SIGUSR2');
  while (!other.output().includes('odd request')) await setTimeout(20);
  assert.equal((await fetch(`${other.url}/api/version`)).status, 200);
});

test('it starts from a folder that links to the current version', async () => {
  const folder = `${server.folder}-current`;
  symlinkSync(server.folder, folder);
  const linked = await startTestServer({ folder, env: { DATABASE_PATH: 'linked.sqlite' } });
  await linked.stop();
});

test('a busy port ends the start with its reason', async (t) => {
  // Port 0 lets the system pick a free one, which stays taken until the test is over.
  const taken = createServer().listen(0, '127.0.0.1');
  await once(taken, 'listening');
  t.after(() => taken.close());
  const { port } = taken.address() as { port: number };
  await assert.rejects(startTestServer({ env: { PORT: String(port) } }), /ended with 1:.*EADDRINUSE/s);
});

test('whoever reads what it prints may go first', async (t) => {
  const env = { ...process.env, HOST: '127.0.0.1', PORT: '0', DATABASE_PATH: join(server.folder, 'unread.sqlite') };
  const unread = spawn(process.execPath, [join(server.folder, 'dist/app/server.js')], { env });
  t.after(() => unread.kill('SIGKILL'));
  let port: string | undefined;
  for await (const text of on(unread.stdout, 'data')) {
    port = /localhost:(\d+)/.exec(String(text))?.[1];
    if (port) break;
  }
  // With the reading ends gone, whatever the server prints from here on fails to be written. It
  // must go on answering all the same.
  unread.stdout.destroy();
  unread.stderr.destroy();
  for (let turn = 0; turn < 5; turn += 1) {
    assert.equal((await postJson(`http://127.0.0.1:${port}/api/update`, { itemId: turn })).status, 200);
  }
});

test('a terminal is steered by nobody else, and told to hold its output it holds nothing else', async (t) => {
  const command = `${process.execPath} ${join(server.folder, 'dist/app/server.js')}`;
  const env = { ...process.env, HOST: '127.0.0.1', PORT: '0', DATABASE_PATH: join(server.folder, 'held.sqlite') };
  // script runs the server in a pseudo-terminal, so that it prints as it would to a person's
  // screen.
  const terminal = spawn('script', ['-qfec', `exec ${command}`, '/dev/null'], { env });
  t.after(() => terminal.kill('SIGKILL'));
  let printed = '';
  const prints = async (awaited: RegExp) => {
    for await (const text of on(terminal.stdout, 'data')) {
      printed += text;
      if (awaited.test(printed)) return;
    }
  };
  await prints(/localhost:\d+[\s\S]*={60}/);
  const port = /localhost:(\d+)/.exec(printed)?.[1];
  const stranger = await connectPage(`http://127.0.0.1:${port}`);
  // Text from a page with control characters in it; its last word tells the wait below that it has
  // been printed.
  stranger.emit('template:size', { itemId: '\x1b]52;c;Y29weQ==\x07\x1bcquoted' });
  await prints(/quoted/);
  stranger.disconnect();
  // The lookbehind checks the very character just matched: an escape fails the test, while line
  // breaks and tabs pass.
  assert.doesNotMatch(printed, /\p{Cc}(?<![\r\n\t])/u);
  const ctrlS = '\x13';
  terminal.stdin.write(ctrlS);
  // The terminal now holds its output. If the server waited for it, a request would run into its
  // time limit and fail instead of hanging.
  for (let turn = 0; turn < 200; turn += 1) {
    const answer = await fetch(`http://127.0.0.1:${port}/api/clear-all`, {
      method: 'POST',
      signal: AbortSignal.timeout(PATIENCE_MS),
    });
    assert.equal(answer.status, 200);
  }
});
