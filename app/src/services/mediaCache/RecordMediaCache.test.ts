/*
 * Drives the cache through its public methods against a local HTTP server, and checks the files on
 * disk, the copies lent out and the requests made. Each test puts what the server has into
 * `files`, `openSource` carries the cache's requests there, and `asked` records them in order. A
 * text that is held back stops a download at a known percentage, so that a test can pause, force
 * or replace it in the middle. Every test begins with a new cache folder and an empty `asked`,
 * while `files` stays filled and `isAway` has to be set back by whoever changes it.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import {
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { createServer, get, type IncomingMessage } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, afterEach, before, mock, test } from 'node:test';
import { setTimeout } from 'node:timers/promises';
import type { CopyStatus } from '../../../shared/mediaCopies.ts';
import type { TricasterConnection } from '../switchers/TricasterConnectionService.ts';
import { RecordMediaCache } from './RecordMediaCache.ts';
import type { OpenSource } from './transfer.ts';

interface Served {
  text: string;
  etag: string;
  /** Bytes after which the server falls silent. */
  holdsAt?: number;
  /**
   * The size that the headers promise, where it differs from the text; with 12 for a text of 10
   * the file comes up short.
   */
  declared?: number;
  checksum?: string;
  /**
   * Answers a range with status 200 and the text from its beginning.
   */
  ignoresRanges?: boolean;
}

const folder = mkdtempSync(join(tmpdir(), 'torva-copies-'));
const source = { id: 1, user_id: 1, team_id: null, url: 'http://pool', auth: 'secret' } as TricasterConnection;
const files = new Map<string, Served>();
const asked: string[] = [];
let isAway: false | 'silent' | 'unplugged' = false;

const server = createServer((request, response) => {
  const { text, etag, holdsAt = Number.POSITIVE_INFINITY, ...file } = files.get(request.url!.slice(1))!;
  const { range } = request.headers;
  asked.push([request.method, request.url, range].filter(Boolean).join(' '));
  // The first number in the header: `bytes=5-` gives 5, and no range gives 0.
  const start = file.ignoresRanges ? 0 : Number(/\d+/.exec(range ?? '0'));
  // Characters count as bytes here, so the served texts have to be ASCII.
  const size = file.declared ?? text.length;
  // The length travels as `x-length`, because a false `content-length` would already trouble the
  // HTTP connection itself; `openSource` gives it its usual name, and the cache gets to judge it.
  response.writeHead(range && !file.ignoresRanges ? 206 : 200, {
    etag,
    'x-length': String(size - start),
    ...(range && { 'content-range': `bytes ${start}-${size - 1}/${size}` }),
    ...(file.checksum && { 'x-checksum': file.checksum }),
  });
  if (request.method === 'HEAD') return void response.end();
  // A held text is written up to `holdsAt` and the answer left open. Whoever comes back from that
  // byte on gets the rest: with `holdsAt` 5, a start of 5 is no longer below it, and the answer
  // ends.
  if (start < holdsAt && holdsAt < text.length) response.write(text.slice(start, holdsAt));
  else response.end(text.slice(start));
});

const openSource: OpenSource = async (_connection, mediaPath, { method = 'GET', range, signal }) => {
  const { port } = server.address() as AddressInfo;
  const headers = { ...(range && { range }) };
  // Never settles, not even when the signal is cut: whoever calls has to give up by itself.
  if (isAway === 'silent') await new Promise(() => {});
  if (isAway) throw new Error('unreachable');
  const request = get({ port, method, path: `/${mediaPath}`, headers, agent: false, ...(signal && { signal }) });
  const [answer] = (await once(request, 'response')) as [IncomingMessage];
  const { etag, 'x-length': length, 'x-checksum': torvaChecksum } = answer.headers as Record<string, string>;
  return Object.assign(answer, {
    statusCode: answer.statusCode!,
    headers: { ...answer.headers, etag: etag!, 'content-length': length! },
    recordBounds: { start: 0, end: null },
    ...(torvaChecksum && { torvaChecksum }),
  }) as never;
};

let cache: RecordMediaCache;
const fresh = () => {
  cache = new RecordMediaCache({ stream: openSource }, { root: mkdtempSync(join(folder, 'cache-')) });
};
/**
 * The ETag is made of name and length, so `first` and `second` are two versions, but two texts of
 * the same length are one unless `more` says otherwise.
 */
const serve = (name: string, text: string, more: Partial<Served> = {}) =>
  files.set(name, { text, etag: `"${name} ${text.length}"`, ...more });
/**
 * Has no time limit of its own: a status that never comes keeps the test waiting.
 */
const until = async (name: string, is: (status: CopyStatus) => boolean) => {
  for (;;) {
    const status = await cache.preloadStatus(source, name);
    if (is(status)) return status;
    await setTimeout(5);
  }
};
/**
 * Copies and unfinished parts, without the JSON files that the cache keeps beside them.
 */
const kept = () => readdirSync(cache.root).filter((name) => !name.endsWith('.json'));
/**
 * Released before it is read, which works because no await lies between: a cleanup that the
 * release sets off can't get its turn first.
 */
const contentOf = async (name: string) => {
  const copy = await cache.acquireLocal(source, name);
  copy?.release();
  return copy && readFileSync(copy.path, 'utf8');
};

before(async () => {
  for (const level of ['warn', 'error'] as const) mock.method(console, level, () => {});
  await once(server.listen(0, '127.0.0.1'), 'listening');
  // The first test needs a cache too; the later ones get theirs after the test before.
  fresh();
});
afterEach(() => {
  asked.length = 0;
  fresh();
});
after(() => {
  server.close();
  // Answers that are held back never end, so their connections have to be closed for the server to
  // stop.
  server.closeAllConnections();
  rmSync(folder, { recursive: true });
});

test('a clip that is played cuts a download, which goes on from the part that is here', async () => {
  serve('long.mov', '0123456789', { holdsAt: 5 });
  const job = cache.prepare(source, 'long.mov');
  // Both wishes get the very same promise, not just the same result.
  assert.equal(job, cache.prepare(source, 'long.mov'));
  await until('long.mov', ({ progress }) => progress === 50);
  const [end, endOther] = [cache.beginPlayout(), cache.beginPlayout()];
  end();
  // Ending a playout twice counts once. Otherwise the count would go from 2 to 0 here, and the
  // download would go on although the other clip still plays.
  end();
  assert.deepEqual(await cache.preloadStatus(source, 'long.mov'), {
    state: 'downloading',
    progress: 50,
    waitsForPlayout: true,
  });
  assert.deepEqual(asked, ['GET /long.mov']);
  endOther();
  await job;
  // The second request asks from byte 5, as 5 of 10 bytes were here; the HEAD comes once all of
  // them are.
  assert.deepEqual(asked, ['GET /long.mov', 'GET /long.mov bytes=5-', 'HEAD /long.mov']);
  assert.equal(await contentOf('long.mov'), '0123456789');
});

test('what isn’t the whole file of one version never becomes a copy', async () => {
  const sha256 = (text: string) => createHash('sha256').update(text).digest('hex');
  // What is served first, what changes while the download is paused, and the words of the failure.
  // Cases without `holdsAt` fail in one go and leave the second part empty.
  const cases: [Partial<Served>, Partial<Served>, RegExp][] = [
    [{ etag: 'W/"weak"' }, {}, /usable size and strong ETag/],
    [{ declared: 8 }, {}, /exceeded its declared size/],
    [{ declared: 12 }, {}, /incomplete/],
    [{ checksum: sha256('other') }, {}, /changed while it was downloading/],
    [{ holdsAt: 5 }, { etag: '"new"' }, /changed or does not support safe download resume/],
    [{ holdsAt: 5 }, { ignoresRanges: true }, /changed or does not support safe download resume/],
    [{ holdsAt: 5, checksum: 'a' }, { checksum: 'b' }, /changed while the download was paused/],
  ];
  for (const [file, later, words] of cases) {
    serve('clip.mov', '0123456789', file);
    // Expected before the pause, as one job spans pause and resume and rejects only after the
    // second answer.
    const failed = assert.rejects(cache.prepare(source, 'clip.mov'), words);
    if (file.holdsAt) {
      await until('clip.mov', ({ progress }) => progress === 50);
      await cache.control(source, 'clip.mov', 'pause');
      await until('clip.mov', ({ state }) => state === 'paused');
      serve('clip.mov', '0123456789', { ...file, ...later });
      await cache.control(source, 'clip.mov', 'resume');
    }
    await failed;
    const { state, error } = await cache.preloadStatus(source, 'clip.mov');
    assert.match(`${state}: ${error}`, words);
    // The part is removed before the job rejects, so the folder can be looked at right away:
    // neither a part nor a copy is left.
    assert.deepEqual([kept(), await contentOf('clip.mov')], [[], null], String(words));
  }
  // The same name works after all those failures, and a checksum that fits lets the file through.
  serve('clip.mov', '0123456789', { checksum: sha256('0123456789') });
  await cache.prepare(source, 'clip.mov');
  assert.equal(await contentOf('clip.mov'), '0123456789');
});

test('one download after the other, in the order that the operator wants', async () => {
  for (const name of ['one.mov', 'two.mov', 'three.mov']) serve(name, '0123456789', { holdsAt: 5 });
  const first = cache.prepare(source, 'one.mov');
  const second = cache.prepare(source, 'two.mov');
  await until('one.mov', ({ progress }) => progress === 50);
  assert.throws(() => cache.prepare(source, 'one.mov', { reload: true }), { statusCode: 409 });
  // It is still in the queue, so there is no transfer to end and it is `paused` at once, without
  // `pausing` first.
  assert.equal((await cache.control(source, 'two.mov', 'pause')).state, 'paused');

  const end = cache.beginPlayout();
  // The forced one runs in spite of the playout, and `one.mov` goes back to the queue with its 5
  // bytes.
  await cache.control(source, 'three.mov', 'force');
  await until('three.mov', ({ progress }) => progress === 50);
  assert.deepEqual(await cache.preloadStatus(source, 'one.mov'), {
    state: 'queued',
    progress: 50,
    waitsForPlayout: true,
  });
  await cache.control(source, 'three.mov', 'stop');
  await until('three.mov', ({ state }) => state === 'stopped');
  // `one.mov` isn't forced, so without this it would wait for the playout for good.
  end();
  await first;
  assert.ok(asked.includes('GET /one.mov bytes=5-'));

  // A new name leaves the identity of a medium as it was, and the paused task survives; the new
  // address below changes it, and the task is stopped.
  cache.stopOutdated(source.id, { ...source, name: 'New name' });
  assert.equal((await cache.preloadStatus(source, 'two.mov')).state, 'paused');
  const stopped = assert.rejects(second, /Download stopped/);
  cache.stopOutdated(source.id, { ...source, url: 'http://elsewhere' });
  await stopped;
  // Its task is gone by now, so there is nothing to pause. An unknown action is refused before any
  // task is looked for, hence the other status.
  await assert.rejects(cache.control(source, 'two.mov', 'pause'), { statusCode: 409 });
  await assert.rejects(cache.control(source, 'two.mov', 'burn'), { statusCode: 400 });
  // Only `one.mov` is here; the two that were stopped left no part behind.
  assert.equal(kept().length, 1);
});

test('whoever changes his mind while a download is being paused gets it all the same', async () => {
  serve('clip.mov', '0123456789', { holdsAt: 5 });
  const job = cache.prepare(source, 'clip.mov');
  await until('clip.mov', ({ progress }) => progress === 50);
  // Neither call is awaited, so that the resume can come while the cut transfer is still ending.
  // It clears the action, and the download takes the cut for one that it goes on after.
  void cache.control(source, 'clip.mov', 'pause');
  void cache.control(source, 'clip.mov', 'resume');
  await job;
  assert.equal(await contentOf('clip.mov'), '0123456789');
});

test('a copy is lent only while it is what its source has, and in VPN mode without asking', async () => {
  serve('clip.mov', 'first');
  // Nothing is here, so the source isn't even asked whether its file has changed.
  assert.equal(await cache.acquire(source, 'clip.mov'), null);
  assert.deepEqual(asked, []);
  await cache.prepare(source, 'clip.mov');
  const copy = await cache.acquire(source, 'clip.mov');
  assert.equal(copy?.size, 5);
  copy!.release();

  serve('clip.mov', 'second');
  // The source now has 6 bytes under another ETag, so the copy of 5 bytes isn't lent.
  assert.equal(await cache.acquire(source, 'clip.mov'), null);
  await cache.setLimit(8, true);
  asked.length = 0;
  // In VPN mode the older copy of 5 bytes is good enough, and `prepare` is content with it as
  // well: neither makes a request.
  assert.equal((await cache.acquire(source, 'clip.mov'))?.size, 5);
  await cache.prepare(source, 'clip.mov');
  assert.deepEqual(asked, []);
  const locked = { ...source, auth: '{"password":"p","lockedRoute":"vpn"}' };
  serve('locked.mov', 'text');
  // VPN mode spares the request only where a copy is here. This file has none yet and is fetched
  // all the same.
  await cache.prepare({ ...source, auth: '{"password":"p"}' }, 'locked.mov');
  assert.ok(await cache.acquireLocal(locked, 'locked.mov'), 'the held address of a source changes nothing');
});

test('a copy that is fetched again plays until the new one is whole', async () => {
  serve('clip.mov', 'first');
  await cache.prepare(source, 'clip.mov');
  const reload = () => cache.prepare(source, 'clip.mov', { reload: true });
  isAway = 'unplugged';
  await assert.rejects(reload(), /unreachable/);
  isAway = false;
  const { state, error } = await cache.preloadStatus(source, 'clip.mov');
  // The failed reload shows as an error beside `complete`, as the older copy is still here to be
  // played.
  assert.deepEqual([state, error, await contentOf('clip.mov')], ['complete', 'unreachable', 'first']);

  const played = await cache.acquire(source, 'clip.mov');
  // Other content under the same ETag is the same version, so the new file has to take the place
  // of the one that is being read.
  serve('clip.mov', 'FIRST', { etag: files.get('clip.mov')!.etag });
  asked.length = 0;
  const repaired = reload();
  // This request comes after the last byte. From here on the reload has only to wait for the
  // reader.
  while (!asked.includes('HEAD /clip.mov')) await setTimeout(5);
  // A second reader comes and goes: the count falls from 2 to 1, which must not let the
  // replacement through.
  (await cache.acquire(source, 'clip.mov'))!.release();
  serve('next.mov', 'next');
  await cache.prepare(source, 'next.mov'); // a clip that loops may go on for hours
  assert.equal(readFileSync(played!.path, 'utf8'), 'first', 'nothing is replaced under who reads it');
  // The waiting download is no longer the running one, but it can still be paused and resumed.
  await cache.control(source, 'clip.mov', 'pause');
  await until('clip.mov', ({ state }) => state === 'paused');
  await cache.control(source, 'clip.mov', 'resume');
  played!.release();
  await repaired;
  assert.equal(await contentOf('clip.mov'), 'FIRST');

  const other = join(cache.root, `${'d'.repeat(64)}-${'d'.repeat(64)}.mov`);
  writeFileSync(other, '');
  // Sets the size without writing that much, and leaves 12 bytes under the limit of 1 GiB. `next`
  // and `second` need 4 and 6 of them, which fits; with the 5 bytes of `FIRST` counted as well it
  // would be 3 too many, and something would have to go.
  truncateSync(other, 1024 ** 3 - 12);
  await cache.setLimit(1);
  serve('clip.mov', 'second', { holdsAt: 3 });
  const stopped = assert.rejects(reload(), /Download stopped/);
  await until('clip.mov', ({ progress }) => progress === 50);
  assert.equal(await contentOf('clip.mov'), 'FIRST', 'it makes no room for its own successor');
  await cache.control(source, 'clip.mov', 'stop');
  await stopped;
  // A stop isn't an error, so only the copy that stayed is reported.
  assert.deepEqual(await cache.preloadStatus(source, 'clip.mov'), { state: 'complete', progress: 100 });
  serve('clip.mov', 'second');
  await reload();
  // The three are the large file, `next.mov` and the new version; the one with `FIRST` is gone.
  assert.deepEqual([await contentOf('clip.mov'), kept().length], ['second', 3]);
});

test('a copy plays while its source is out of reach', async () => {
  for (const [name, way] of Object.entries({ 'a.mov': 'unplugged', 'b.mov': 'silent' } as const)) {
    // An id of its own for each case, 97 and 98, so that nothing learned of one source can help
    // the other.
    const library = { ...source, id: name.charCodeAt(0) };
    serve(name, 'text');
    await cache.prepare(library, name);
    isAway = way;
    // With the silent source this also shows that lending gives up on an answer that never comes.
    assert.equal((await cache.acquire(library, name))?.size, 4, way);
    isAway = false;
  }
});

test('the oldest copies make room, but none that a rundown needs or that is played', async () => {
  const GIB = 1024 ** 3;
  const big = (letter: string) => {
    const path = join(cache.root, `${letter.repeat(64)}-${letter.repeat(64)}.mov`);
    writeFileSync(path, '');
    // Each of these leaves 10 bytes under the limit of 1 GiB.
    truncateSync(path, GIB - 10);
    utimesSync(path, 1, 1);
  };
  for (const value of [0, 1001, 2.5, '8']) await assert.rejects(cache.setLimit(value), { statusCode: 400 });
  await assert.rejects(cache.setLimit(8, 'true'), { statusCode: 400 });
  await cache.setLimit(1);
  for (const name of ['a.mov', 'b.mov', 'c.mov']) serve(name, '12345');
  const rundown = ['a.mov', 'b.mov', 'a.mov'].map((mediaPath) => ({ connection: source, mediaPath, name: '' }));
  // `a.mov` is in the rundown twice and counts once.
  assert.deepEqual(cache.syncPlaylist('me', rundown), { state: 'queued', total: 2, completed: 0 });
  assert.throws(() => cache.syncPlaylist('you', rundown), { statusCode: 409 });
  while (cache.syncJob('me')?.state !== 'complete') await setTimeout(5);
  // Older than the large file, which is dated 1: by age alone these two would go first.
  for (const name of kept()) utimesSync(join(cache.root, name), 0, 0);

  big('d');
  await cache.prepare(source, 'c.mov');
  // With `c.mov` it would be 5 bytes too many. The large file goes although it is younger, as the
  // rundown needs the other two: 3 copies of 5 bytes stay.
  assert.deepEqual(await cache.usage(), { usedBytes: 15, fileCount: 3, pendingCount: 0 });

  const played = await cache.acquireLocal(source, 'c.mov');
  // Now `you` needs the next large file, and nothing protects `a.mov` and `b.mov` any more.
  writeFileSync(join(cache.root, 'pinned.json'), JSON.stringify({ you: ['e'.repeat(64)] }));
  big('e');
  // Three small copies and the large one are 5 bytes over. One copy goes, which makes exactly 1
  // GiB, and that is within the limit.
  assert.deepEqual(await cache.setLimit(1), { limitGiB: 1, vpnMode: false, pendingCleanup: false });
  const stillHere = [await contentOf('a.mov'), await contentOf('b.mov')].filter(Boolean);
  assert.deepEqual(stillHere, ['12345'], 'another rundown was fetched: one of its equally old copies makes room');
  serve('huge.mov', '123456', {});
  // Even without the last unprotected copy only 5 bytes would be free, one too few for 6. Once
  // `c.mov` is given back, its 5 bytes can go too.
  await assert.rejects(cache.prepare(source, 'huge.mov'), /Not enough cache space while other media is in use/);
  played!.release();
  await cache.prepare(source, 'huge.mov');
  assert.deepEqual([await contentOf('c.mov'), await contentOf('huge.mov')], [null, '123456']);

  serve('d.mov', '1', { etag: '' });
  // The error of the job begins with the name from the rundown, so that one sees which item
  // failed.
  cache.syncPlaylist('me', [{ connection: source, mediaPath: 'd.mov', name: 'Opener' }]);
  while (cache.syncJob('me')?.state !== 'failed') await setTimeout(5);
  assert.match(cache.syncJob('me')?.error ?? '', /^Opener: Remote media does not/);
});

test('of a download in whose middle the system was killed nothing stays', async () => {
  // The child sends 5 of 10 bytes, says so on its output and then hangs. The interval keeps it
  // alive, as a promise that never settles doesn't keep Node.js running.
  const script = `
    import { Readable } from 'node:stream';
    const { RecordMediaCache } = await import(${JSON.stringify(new URL('./RecordMediaCache.ts', import.meta.url).href)});
    async function* half() { yield Buffer.from('01234'); process.stdout.write('half'); await new Promise(() => {}); }
    const headers = { etag: '"1"', 'content-length': '10' };
    const stream = async () => Object.assign(Readable.from(half()), { statusCode: 200, headers });
    setInterval(() => {}, 1000);
    await new RecordMediaCache({ stream }, { root: ${JSON.stringify(cache.root)} })
      .prepare(${JSON.stringify(source)}, 'clip.mov');`;
  const child = spawn(process.execPath, ['--import', 'tsx', '--input-type=module', '-e', script], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  await once(child.stdout, 'data');
  // The name of a part carries the id of the process that writes it, here the child's.
  assert.match(kept().join(), new RegExp(`^\\.part-${child.pid}-`));
  // This signal can't be caught, so the child has no chance to tidy up after itself.
  child.kill('SIGKILL');
  await once(child, 'exit');
  assert.deepEqual(await cache.usage(), { usedBytes: 0, fileCount: 0, pendingCount: 0 });
  assert.deepEqual([kept(), await contentOf('clip.mov')], [[], null]);
});

/**
 * `skip` is false on Linux, where the test runs, and elsewhere the reason that is shown.
 */
const hasFullDisk = { skip: process.platform !== 'linux' && 'only Linux has a disk that is always full' };

test('a full disk ends a download in words, and the next one begins', hasFullDisk, async () => {
  const film = 'x'.repeat(2_000_000);
  serve('film.mp4', film, { holdsAt: 10 });
  cache.prepare(source, 'film.mp4').catch(() => {});
  // 10 of 2,000,000 bytes are still 0 percent, so the part itself has to tell that the download
  // has begun.
  while (!kept().some((name) => name.startsWith('.part-'))) await setTimeout(5);
  await cache.control(source, 'film.mp4', 'pause');
  await until('film.mp4', ({ state }) => state === 'paused');
  const part = join(cache.root, kept().find((name) => name.startsWith('.part-'))!);
  rmSync(part);
  // Every write to this device fails as on a full disk. The paused task still knows its part by
  // this path and goes on writing there.
  symlinkSync('/dev/full', part);
  // The same text gives the same ETag, so the resume isn't refused as a changed file.
  serve('film.mp4', film);
  await cache.control(source, 'film.mp4', 'resume');
  const { error } = await until('film.mp4', ({ state }) => state === 'failed');
  assert.equal(error, 'The disk of this computer is full');
  serve('next.mp4', 'next');
  await cache.prepare(source, 'next.mp4').catch(() => {});
  // One failed task doesn't end the loop that fetches: the next file arrives whole.
  assert.equal(await contentOf('next.mp4'), 'next');
});
