/*
 * Tests the media routes against a peer that shares a folder as its pool. Requests go to the
 * server opened here, which asks the peer in turn; peer.received shows what got through, and
 * peer.instead swaps single answers. The pool, the account and the connections Gallery and Locked
 * are made once and shared, so tests that swap answers clear them again, and files that one test
 * leaves in the pool are there for the next.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { Readable } from 'node:stream';
import { after, before, test } from 'node:test';
import { postJson, registerAccount, type TestAccount } from '../../../../tests/support/accounts.ts';
import type { PoolFront } from '../../../../tests/support/devices/poolFront.ts';
import { openServerHere } from '../../../../tests/support/openServerHere.ts';
import { sharePool } from '../../../../tests/support/sharePool.ts';
import type { MediaListingAnswer } from '../../../shared/media.ts';
import type { MediaUploadAnswer, PublishAnswer } from '../../../shared/mediaLibrary.ts';
import type { SourceTest } from '../../../shared/switchers.ts';

const { home, container, url, close } = await openServerHere();
/**
 * Imported here and not at the top, since static imports are evaluated before openServerHere has
 * run.
 */
const { mediaServer } = await import('../../services/media/sources/mediaServer.ts');

const pool = join(home, 'Pool');
/**
 * A folder, accents, a space and a letter beyond Latin in one path, so that wrong encoding on the
 * way shows.
 */
const clip = 'News/Été 青.mov';
let peer: PoolFront;
let operator: TestAccount;
let source: string;
let locked: string;

before(async () => {
  mkdirSync(join(pool, 'News'), { recursive: true });
  // Ten known bytes make ranges easy to check. notes.txt must not be counted, which leaves two
  // clips.
  writeFileSync(join(pool, 'b.mp4'), '0123456789');
  writeFileSync(join(pool, 'notes.txt'), 'no media');
  // Two seconds of half-transparent red with a tone: the alpha, the sound and the length are each
  // needed by a check below.
  const inputs = ['color=red@0.5:size=320x180:rate=25:duration=2,format=yuva444p10le', 'sine=frequency=440:duration=2'];
  const codecs = ['-c:v', 'prores_ks', '-profile:v', '4444', '-c:a', 'pcm_s16le'];
  const lavfi = inputs.flatMap((input) => ['-f', 'lavfi', '-i', input]);
  execFileSync('ffmpeg', ['-loglevel', 'error', ...lavfi, ...codecs, join(pool, clip)]);
  operator = await registerAccount(url, 'operator@example.com');
  peer = await sharePool(container, url, pool);
  const connections = container.resolve('tricasterConnectionService');
  const add = (name: string, auth: string) => {
    const { id } = connections.addConnection(operator.id, null, name, peer.url, { sourceType: 'media_server', auth });
    return `${url}/api/tricaster-connections/${id}`;
  };
  source = add('Gallery', peer.token);
  locked = add('Locked', 'wrong');
});
after(async () => {
  peer.close();
  await close();
});

/**
 * Headers in init replace the operator's altogether, so a caller that adds one has to spread
 * operator.headers again.
 */
const get = (address: string, init: RequestInit = {}) => fetch(address, { headers: operator.headers, ...init });
const read = async <Answer>(address: string) => (await (await get(address)).json()) as Answer;
/**
 * Signs in by the token in the address, which leaves init free for a Range header or a signal.
 */
const stream = (path: string, more = '', init: RequestInit = {}) =>
  fetch(`${source}/stream?path=${encodeURIComponent(path)}&renderToken=${operator.render_token}${more}`, init);
/**
 * Gives the requests that reach the peer while what runs. The list is emptied in place, so two
 * calls mustn't overlap. decodeURIComponent leaves a plus as it is; spaces written that way are
 * turned back afterwards.
 */
const asked = async (what: () => Promise<unknown>) => {
  peer.received.length = 0;
  await what();
  return peer.received.map((line) => decodeURIComponent(line).replaceAll('+', ' '));
};

test('the pool of another desktop is tested and listed, and asked again only when somebody wants that', async () => {
  const found = await read<SourceTest>(`${source}/test`);
  assert.deepEqual([found.ok, found.sourceType, found.clipCount], [true, 'media_server', 2]);
  const refused = await get(`${locked}/test`);
  assert.deepEqual([refused.status, await refused.json()], [502, { error: 'Media Server responded HTTP 401' }]);
  const list = () => read<MediaListingAnswer>(`${source}/media`);
  assert.deepEqual(await asked(() => Promise.all([list(), list()])), []);
  assert.deepEqual(await asked(() => read(`${source}/media?force=1`)), ['GET /list']);
  const { clips, folders } = await list();
  // Sorting without a comparer goes by text, where the capital N comes before the small b.
  assert.deepEqual(clips.map(({ path, type, virtualFolder }) => [path, type, virtualFolder]).sort(), [
    [clip, 'video', 'News'],
    ['b.mp4', 'video', ''],
  ]);
  assert.deepEqual(folders, ['News']);
  peer.instead.set('/list', (_request, response) => void response.json({ success: true, clips: 'none' }));
  assert.equal((await get(`${source}/media?force=1`)).status, 502);
  peer.instead.clear();
});

test('its files are read in part, and what it can’t make for an output is made here', async () => {
  const part = await stream('b.mp4', '', { headers: { Range: 'bytes=5-' } });
  assert.deepEqual([part.status, part.headers.get('content-range'), await part.text()], [206, 'bytes 5-9/10', '56789']);
  const probe = await stream('b.mp4', '', { method: 'HEAD' });
  assert.equal(probe.headers.get('content-length'), '10');
  assert.equal((await stream('../outside.mp4')).status, 403);
  assert.equal((await stream('missing.mp4', '&ndi=1')).status, 404);

  // Each case has the wish, the type expected, and what of the wish is passed on. An empty third
  // value means that the peer is asked for the plain file and the form is made here; with start=1
  // that is so even for forms that the peer otherwise makes.
  const cases: [string, string, string][] = [
    ['&audio=1', 'audio/x-matroska', 'audio=1'],
    ['&ndi=1&preserveAlpha=1', 'video/webm', 'ndi=1&preserveAlpha=1'],
    ['&ndi=1', 'video/mp4', ''],
    ['&audio=1&start=1', 'audio/x-matroska', ''],
    ['&audio=1&decoded=1', 'application/octet-stream', 'audio=1'],
    ['&ndi=1&preserveAlpha=1&start=1', 'video/webm', ''],
  ];
  for (const [wanted, type, passed] of cases) {
    const requests = await asked(async () => {
      const answer = await stream(clip, wanted);
      const { byteLength } = await answer.arrayBuffer();
      assert.deepEqual(
        [answer.status, answer.headers.get('content-type'), byteLength > 1000],
        [200, type, true],
        wanted,
      );
    });
    // An empty string stays empty, while audio=1 becomes &audio=1. The check uses includes, so
    // other requests may have been sent too.
    const flags = passed && `&${passed}`;
    assert.ok(requests.includes(`GET /stream?path=${clip}${flags}`), `${wanted}: ${requests}`);
  }

  const transparent = '&ndi=1&preserveAlpha=1';
  const ready = await stream(clip, `${transparent}&prepare=1`);
  assert.equal(((await ready.json()) as { prepared: boolean }).prepared, true);
  const told = await stream(clip, transparent, { method: 'HEAD' });
  assert.equal(told.headers.get('X-Torva-NDI-Alpha-Cache'), 'hit');

  const picture = await get(`${source}/icon?path=${encodeURIComponent(clip)}`);
  assert.deepEqual([picture.status, picture.headers.get('content-type')], [200, 'image/jpeg']);
  const measured = await postJson(`${source}/duration`, { path: clip }, operator.headers);
  assert.equal(((await measured.json()) as { duration: number }).duration, 2);
});

test('the other computer sends nothing on to somebody who has left', async () => {
  // Once the client leaves after the answer has begun, once before the peer has sent anything. In
  // the second case fetch itself has to reject.
  for (const isLate of [false, true]) {
    const leaving = new AbortController();
    // Settles when the peer's own response closes. If the leaving weren't passed on, the wait at
    // the end of the loop would never finish.
    const left = new Promise((resolve) => {
      peer.instead.set('/stream', (_request, response) => {
        response.once('close', resolve);
        // Writes a megabyte at a time without end; setImmediate lets the close be noticed between
        // writes, and destroyed ends the loop.
        const send = () => response.write(Buffer.alloc(1_000_000), () => response.destroyed || setImmediate(send));
        if (isLate) leaving.abort();
        send();
      });
    });
    const answer = stream('b.mp4', '', { signal: leaving.signal });
    if (isLate) await assert.rejects(answer);
    else await answer;
    leaving.abort();
    await left;
  }
  peer.instead.clear();
});

/**
 * No Content-Type is given, since fetch sets it with the boundary of the form. The hash in the
 * tags and the quotes in the name are expected to be gone afterwards.
 */
async function upload(text: string, signal: AbortSignal | null = null) {
  const form = new FormData();
  form.append('folder', 'Été');
  form.append('tags', '#a, b');
  form.append('files', new Blob([text]), 'Tor "1" 青.mp4');
  const answer = await get(`${source}/media-library/upload`, { method: 'POST', body: form, signal });
  return { status: answer.status, ...((await answer.json()) as MediaUploadAnswer & { error?: string }) };
}

test('files are brought in under their names and deleted again', async () => {
  const contents = ['x'.repeat(3_000_000), 'second'];
  for (const [index, text] of contents.entries()) {
    const { status, items } = await upload(text);
    assert.deepEqual([status, items?.[0]?.tags], [201, ['a', 'b']]);
    // The same name comes twice: the first becomes Tor _1_ 青.mp4, with underscores for the quotes,
    // and the second gets -2.
    const path = `Été/Tor _1_ 青${index ? '-2' : ''}.mp4`;
    assert.deepEqual([items[0]!.path, readFileSync(join(pool, path), 'utf8') === text], [path, true]);
  }
  const body = JSON.stringify({ path: 'Été/Tor _1_ 青-2.mp4' });
  const headers = { ...operator.headers, 'Content-Type': 'application/json' };
  const remove = () => get(`${source}/media-library`, { method: 'DELETE', headers, body });
  // Array items are evaluated in order, so the file is looked for only after the deletion was
  // answered.
  assert.deepEqual([(await remove()).status, existsSync(join(pool, 'Été/Tor _1_ 青-2.mp4'))], [200, false]);
  assert.equal((await remove()).status, 404);
  const made = await postJson(`${source}/media-library/collections`, { folder: 'Promo / 2024' }, operator.headers);
  assert.deepEqual([made.status, existsSync(join(pool, 'Promo/2024'))], [201, true]);

  peer.instead.set('/list', (_request, response) => void response.json({ success: true, clips: [], folders: [] }));
  assert.equal((await upload('beyond the listing')).status, 201);
  peer.instead.set('/upload', (_request, response) => void response.status(500).json({ error: 'The disk is full' }));
  const { status, error } = await upload('third');
  assert.deepEqual([status, error], [500, 'The disk is full']);
  peer.instead.clear();
});

test('a rundown’s clip is published there once', async () => {
  const folder = join(home, 'Clips');
  mkdirSync(folder);
  writeFileSync(join(folder, 'Regatta.mp4'), 'regatta');
  const connections = container.resolve('tricasterConnectionService');
  const { id } = connections.addConnection(operator.id, null, 'Clips', folder, { sourceType: 'local_folder' });
  const local = { name: 'Regatta', virtualFolder: 'Sport: live?', tags: ['sea'], size: 7 };
  const { mediaId } = connections.upsertMediaLibraryItem(operator.id, null, id, join(folder, 'Regatta.mp4'), local);
  const publishTo = async (target: number) => {
    const wish = { mediaIds: [mediaId], targetConnectionIds: [target] };
    // The two dots take the connection's id off the address, so the request goes to a route beside
    // the connections.
    const answer = await postJson(`${source}/../media-library/publish-playlist`, wish, operator.headers);
    return (await answer.json()) as PublishAnswer;
  };
  const publish = async () => {
    const { published, available, missing } = await publishTo(Number(source.split('/').at(-1)));
    return [published, available, missing].map((list) => list.length);
  };
  const off = connections.addConnection(operator.id, null, 'Off', 'http://127.0.0.4:1', { sourceType: 'media_server' });
  assert.match((await publishTo(off.id)).missing[0]!.reason, /unreachable/);
  connections.deleteConnection(off.id);
  // Order counts: the first run publishes the clip and gives 1, 0, 0; the second finds it there
  // and gives 0, 1, 0.
  assert.deepEqual(
    [await publish(), await publish()],
    [
      [1, 0, 0],
      [0, 1, 0],
    ],
  );
  assert.equal(readFileSync(join(pool, 'Sport_ live_/Regatta.mp4'), 'utf8'), 'regatta');
});

test('a file that still grows is told as that', async () => {
  const connection = container.resolve('tricasterConnectionService').getConnection(Number(source.split('/').at(-1)))!;
  // Four bytes are promised and read gives the five of "grown", as if the file had grown since its
  // size was taken.
  const media = {
    name: 'grows.mp4',
    collection: '',
    size: 4,
    mediaId: '',
    tags: [],
    read: () => Readable.from(['grown']),
  };
  await assert.rejects(mediaServer.place(connection, media), /changed during transfer/);
  assert.equal(existsSync(join(pool, 'grows.mp4')), false);
});

test('of a file that is cancelled at the last moment nothing stays', async () => {
  const cancelling = new AbortController();
  // Aborts once the upload has reached the peer, then lets the peer go on as usual, so a file
  // could stay there if the cancelling weren't followed through.
  peer.instead.set('/upload', (_request, _response, next) => {
    cancelling.abort(new Error('Upload cancelled'));
    next();
  });
  const connection = container.resolve('tricasterConnectionService').getConnection(Number(source.split('/').at(-1)))!;
  const media = { name: 'late.mp4', collection: '', size: 4, mediaId: '', tags: [], signal: cancelling.signal };
  const placing = mediaServer.place(connection, { ...media, read: () => Readable.from([Buffer.from('late')]) });
  await assert.rejects(placing, /cancelled|abort/i);
  peer.instead.clear();
  assert.equal(existsSync(join(pool, 'late.mp4')), false);
});
