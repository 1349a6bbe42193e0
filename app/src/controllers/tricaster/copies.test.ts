/*
 * Drives the copy routes over HTTP, with a shared pool of real files as the source. The tests use
 * one server, one account and one store of copies, and they build on each other, so their order
 * matters: the long file fetched in the third is one of the three copies counted in the last. The
 * last one also closes the peer for good. Where a test needs a bad or slow network, it puts its
 * own handler in peer.instead.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { mkdirSync, rmSync, truncateSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { setTimeout } from 'node:timers/promises';
import { postJson, registerAccount, type TestAccount } from '../../../../tests/support/accounts.ts';
import type { PoolFront } from '../../../../tests/support/devices/poolFront.ts';
import { openServerHere } from '../../../../tests/support/openServerHere.ts';
import { sharePool } from '../../../../tests/support/sharePool.ts';
import type { CopyStatusAnswer, RundownCopies } from '../../../shared/mediaCopies.ts';

const { home, container, url, close } = await openServerHere();

/**
 * Divisible by four, so that each slow reply below sends exactly 10,000,000 bytes.
 */
const LONG = 40_000_000;
const pool = join(home, 'Pool');
let peer: PoolFront;
let operator: TestAccount;
let sources: string;
let gallery: number;
let atem: number;

before(async () => {
  mkdirSync(pool);
  const picture = ['-f', 'lavfi', '-i', 'color=red@0.5:size=320x180:rate=25:duration=2,format=yuva444p10le'];
  const sound = ['-f', 'lavfi', '-i', 'sine=frequency=440:duration=2'];
  // The film has half-transparent colour and a tone, so the forms with alpha and with sound both
  // have something to carry. Its accented name takes the encoding of paths through every route it
  // is asked from.
  execFileSync('ffmpeg', ['-loglevel', 'error', ...picture, ...sound, '-c:v', 'prores_ks', join(pool, 'Été.MOV')]);
  // Ten different digits make a byte range readable: from byte 5 on it must be 56789.
  writeFileSync(join(pool, 'short.mp4'), '0123456789');
  writeFileSync(join(pool, 'long.mp4'), Buffer.alloc(LONG, 'x'));
  sources = `${url}/api/tricaster-connections`;
  operator = await registerAccount(url, 'operator@example.com');
  peer = await sharePool(container, url, pool);
  const service = container.resolve('tricasterConnectionService');
  const add = (name: string, sourceType: string) =>
    service.addConnection(operator.id, null, name, peer.url, { sourceType, auth: peer.token }).id;
  // Both point at the same peer with the same token and differ only in type. The mixer is there to
  // be refused, as a switcher has no media to copy.
  [gallery, atem] = [add('Gallery', 'media_server'), add('Mixer', 'blackmagic_atem')];
});
after(async () => {
  // The last test has closed the peer already, so closing it must bear a second call.
  peer.close();
  await close();
});

/**
 * What init brings replaces the default headers as a whole, which is why put repeats the
 * operator's.
 */
const read = async <Answer>(path: string, init: RequestInit = {}) =>
  (await (await fetch(`${sources}/${path}`, { headers: operator.headers, ...init })).json()) as Answer;
const put = (path: string, body: object) =>
  read<Record<string, unknown>>(path, {
    method: 'PUT',
    headers: { ...operator.headers, 'Content-Type': 'application/json' },
    body: JSON.stringify(body),
  });
/**
 * The body is spread after the HTTP status, so a field named status in an answer would hide it.
 */
const post = async <Answer>(path: string, body: object) => {
  const answer = await postJson(`${sources}/${path}`, body, operator.headers);
  return { status: answer.status, ...((await answer.json()) as Answer) };
};
const stream = (path: string, more = '', init: RequestInit = {}) =>
  fetch(
    `${sources}/${gallery}/stream?path=${encodeURIComponent(path)}&renderToken=${operator.render_token}${more}`,
    init,
  );
const copyOf = (path: string) => read<CopyStatusAnswer>(`${gallery}/record-cache?path=${encodeURIComponent(path)}`);
/**
 * There is no time limit here, so wait only for a state that has to come.
 */
const until = async <Answer>(look: () => Promise<Answer>, is: (answer: Answer) => boolean) => {
  for (;;) {
    const answer = await look();
    if (is(answer)) return answer;
    await setTimeout(10);
  }
};

test('requests that can’t be met are refused in words, and begin nothing', async () => {
  const item = { connectionId: gallery, path: 'short.mp4' };
  // 1001 files are one more than allowed. In the last three lists the first item is good and the
  // second is not: the idle state checked afterwards shows that the good one wasn't begun either.
  const refused: [object[], number][] = [
    [[], 400],
    [Array(1001).fill(item), 400],
    [[item, { ...item, connectionId: 99 }], 404],
    [[item, { ...item, connectionId: atem }], 400],
    [[item, { ...item, path: 'notes.txt' }], 400],
  ];
  for (const [items, status] of refused) assert.equal((await post('media-cache/sync', { items })).status, status);
  assert.deepEqual(await read('media-cache/sync'), { success: true, state: 'idle' });
  // A number written as text is refused, not converted.
  assert.match(String((await put('record-cache', { limitGiB: '8' })).error), /whole number/);
  assert.equal((await post(`${gallery}/record-cache`, { path: 'short.mp4', action: 'pause' })).status, 409);
  assert.equal((await post(`${gallery}/record-cache`, { path: 'missing.mp4' })).status, 404);
  assert.equal((await post(`${atem}/record-cache`, { path: 'short.mp4' })).status, 400);
});

test('what breaks off or is too large fails in words, and a film that has no room here isn’t even read', async () => {
  // A thousand bytes are promised, but GET sends a single one and then cuts the connection.
  peer.instead.set('broken', (request, response) => {
    response.set('Content-Length', '1000');
    if (request.method === 'HEAD') response.end();
    else response.write('x', () => response.destroy());
  });
  writeFileSync(join(pool, 'film.mp4'), '');
  // Gives the file a length of 2 GiB without writing its content, twice the limit of 1 GiB set
  // next.
  truncateSync(join(pool, 'film.mp4'), 2 * 1024 ** 3);
  await put('record-cache', { limitGiB: 1 });
  // A background request is answered before the download has failed, so the error has to be read
  // from the status later.
  const errorOf = async (path: string) => {
    await post(`${gallery}/record-cache`, { path, background: true });
    return (
      await until(
        () => copyOf(path),
        ({ state }) => state === 'failed',
      )
    ).error;
  };
  assert.equal(await errorOf('broken.mp4'), 'Media Server download was incomplete');
  assert.equal(await errorOf('film.mp4'), 'Media file exceeds the configured cache limit');
  // No GET for the film reached the peer, so its size alone was enough to refuse it.
  assert.ok(!peer.received.some((told) => told.startsWith('GET') && told.includes('film.mp4')));
  rmSync(join(pool, 'film.mp4'));
});

test('a clip on air keeps the network to itself, and a long file arrives all the same', async () => {
  const starts: number[] = [];
  let sent = 0;
  peer.instead.set('long.mp4', (request, response, next) => {
    if (request.method === 'HEAD') return next();
    // From a header "bytes=10000000-" this takes 10000000. Without a range the start counts as 0
    // and the reply is a 200.
    const [start] = /\d+/.exec(request.headers.range ?? '') ?? [];
    starts.push(Number(start ?? 0));
    response.writeHead(start ? 206 : 200, { 'Content-Length': LONG - Number(start ?? 0) });
    // The reply sends a quarter of the file and is never ended, so the download hangs until
    // something interrupts it.
    response.write(Buffer.alloc(LONG / 4, 'x'), () => {
      sent += 1; // and then the network is slow
    });
  });
  assert.equal((await post(`${gallery}/record-cache`, { path: 'long.mp4', background: true })).status, 202);
  // Each round waits until the current attempt has delivered its quarter, then plays a clip as if
  // on air, which breaks that attempt off. The next one must begin further on, so the starts have
  // to rise from the first to the third; starting over would show as another 0.
  for (const times of [1, 2, 3]) {
    while (sent < times) await setTimeout(5);
    await (await stream('short.mp4', '&ndi=1')).text();
  }
  assert.ok(starts[1]! > 0 && starts[2]! > starts[1]!, `it began at ${starts}`);
  // From now on the peer itself answers, so the next attempt can run to the end.
  peer.instead.clear();
  await until(
    () => copyOf('long.mp4'),
    ({ state }) => state === 'complete',
  );
});

test('a rundown that was fetched plays on when its source is gone', async () => {
  // The same clip stands in the rundown twice but is fetched once, hence a total of 2 for three
  // items.
  const items = ['Été.MOV', 'short.mp4', 'short.mp4'].map((path) => ({ connectionId: gallery, path, name: path }));
  const begun = await post<RundownCopies>('media-cache/sync', { items });
  assert.deepEqual([begun.status, begun.state, begun.total, begun.completed], [202, 'queued', 2, 0]);
  // Waits for any end, not just for complete, so that a failed job shows up in the comparison
  // below.
  const job = await until(
    () => read<RundownCopies>('media-cache/sync'),
    ({ state }) => state !== 'queued' && state !== 'downloading',
  );
  assert.deepEqual(job, { success: true, state: 'complete', total: 2, completed: 2 });
  const available = () => read(`${gallery}/local-cache?path=short.mp4`);
  // The copy is already here, yet it counts as available only once vpnMode is on.
  assert.deepEqual(await available(), { success: true, available: false });
  const { limitGiB, vpnMode, fileCount } = await put('record-cache', { limitGiB: 9, vpnMode: true });
  assert.deepEqual([limitGiB, vpnMode, fileCount], [9, true, 3]);
  assert.deepEqual(await available(), { success: true, available: true });

  // Whatever plays after this can come only from the local copies.
  peer.close();
  const part = await stream('short.mp4', '', { headers: { Range: 'bytes=5-' } });
  const told = ['x-torva-record-cache', 'content-range', 'content-type'].map((name) => part.headers.get(name));
  assert.deepEqual([part.status, ...told, await part.text()], [206, 'hit', 'bytes 5-9/10', 'video/mp4', '56789']);
  const probe = await stream('short.mp4', '', { method: 'HEAD' });
  assert.deepEqual([probe.status, probe.headers.get('content-length')], [200, '10']);
  const forms: [string, string][] = [
    ['&audio=1', 'audio/x-matroska'],
    ['&ndi=1&preserveAlpha=1', 'video/webm'],
    ['&ndi=1', 'video/mp4'],
  ];
  for (const [wanted, type] of forms) {
    const answer = await stream('Été.MOV', wanted);
    // More than 1000 bytes rules out an answer with the right type but hardly any content.
    const { byteLength } = await answer.arrayBuffer();
    assert.deepEqual([answer.headers.get('content-type'), byteLength > 1000], [type, true], wanted);
  }
  const picture = await fetch(`${sources}/${gallery}/icon?path=${encodeURIComponent('Été.MOV')}`, operator);
  assert.equal(picture.headers.get('content-type'), 'image/jpeg');
  // With sourceOnly the copy must not step in, and the source is gone.
  assert.notEqual((await stream('short.mp4', '&sourceOnly=1')).status, 200);
});
