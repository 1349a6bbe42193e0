import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createReadStream, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, beforeEach, mock, test } from 'node:test';
import { setTimeout } from 'node:timers/promises';
import { type RecordLibraryStandIn, startRecordLibrary } from '../../../../tests/support/devices/recordLibrary.ts';
import { neverGiveUp } from '../../../../tests/support/patience.ts';
import { drawTlsIdentity } from '../../desktop/ownService/certificate.ts';
import { NOT_APPROVED } from './failures.ts';
import { mediaAssetId, mediaFileId, mediaPathOf, webdavPath } from './mediaPaths.ts';
import { RecordMediaLibraryService } from './RecordMediaLibraryService.ts';
import { RecordReads } from './RecordReads.ts';
import { RecordWrites } from './RecordWrites.ts';
import { CONNECT_TIMEOUT_MS } from './requests.ts';
import type { RecordConnection } from './settings.ts';

/**
 * Large enough that a stream is still under way when a test cuts the line, and the exact count
 * that a complete read must reach.
 */
const LONG = 40_000_000;
const home = mkdtempSync(join(tmpdir(), 'torva-records-'));
const trusted = drawTlsIdentity(['127.0.0.3']);
let library: RecordLibraryStandIn;
let service: RecordMediaLibraryService;
let path: string;

before(() => {
  neverGiveUp({ mock }, CONNECT_TIMEOUT_MS); // so who waits for an address that went silent waits for ever
  mock.method(console, 'warn', () => {});
  writeFileSync(join(home, 'long.mp4'), Buffer.alloc(LONG, 'x'));
  writeFileSync(join(home, 'trusted.pem'), trusted.certificate);
  process.env.SSL_CERT_FILE = join(home, 'trusted.pem');
});
beforeEach(async (test) => {
  library = await startRecordLibrary();
  const id = library.records.addAsset({ path: join(home, 'long.mp4'), duration: 60 });
  // The library chose the file's identifier itself, so it is read back from the record to build
  // the path.
  const { input } = library.records.valueOf(`${id}:media.source`) as { input: { file: string } };
  path = mediaPathOf(id, input.file);
  service = new RecordMediaLibraryService();
  (test as { after(end: () => void): void }).after(() => library.close());
});
after(() => rmSync(home, { recursive: true }));

/**
 * The settings take exactly 64 hex digits, so a fingerprint with colons would be refused.
 */
const plain = (fingerprint: string) => fingerprint.replaceAll(':', '');
/**
 * Reads the address and fingerprint at the moment of the call: a connection made before a renewal
 * keeps the old fingerprint. What is in `more` comes last and replaces the defaults.
 */
function connection(more: object = {}): RecordConnection {
  const [{ url, fingerprint }] = library.addresses;
  const { username, password } = library;
  const auth = JSON.stringify({ username, password, fingerprint: plain(fingerprint), ...more });
  return { id: 1, user_id: 1, team_id: null, url, auth };
}
const withSecond = (more: object = {}) => {
  const { url: vpnUrl, fingerprint } = library.addresses[1];
  return connection({ vpnUrl, vpnFingerprint: plain(fingerprint), ...more });
};
/**
 * Takes the promise of a stream, so a file that can't be opened rejects here just as one that
 * breaks off while being read.
 */
async function lengthOf(reading: ReturnType<RecordMediaLibraryService['stream']>): Promise<number> {
  let length = 0;
  for await (const piece of (await reading).body) length += piece.length;
  return length;
}

test('a file is read to its end, whatever becomes of the session that opened it', async () => {
  const { body } = await service.stream(connection(), path);
  await once(body, 'readable');
  // This piece has left the stream already and must be added to what the loop below counts.
  const first = (body.read() as Buffer).length;
  library.dropSockets();
  // Asks again until a new session lists the asset; a failed attempt counts as an empty list.
  while ((await service.list(connection()).catch(() => [])).length === 0);
  // One login opened the file and one followed the drop; more would mean that sessions are opened
  // needlessly.
  assert.equal(library.received.filter((told) => told === 'login').length, 2);
  let rest = 0;
  for await (const piece of body) rest += piece.length;
  assert.equal(first + rest, LONG);
});

test('a file is opened also when the library restarts at that moment', async () => {
  // Comes before the replacement below, so that its own reads don't use up the single replaced
  // call.
  await service.test(connection());
  const { records } = library;
  // Serves one call only: it cuts the line in the middle of a read, and the nested read already
  // reaches the real method.
  mock.method(records, 'read').mock.mockImplementationOnce((name: string) => {
    library.dropSockets();
    return records.read(name);
  });
  assert.equal(await lengthOf(service.stream(connection(), path)), LONG);
});

test('another certificate gets neither password nor token, on the first connection and on every later one', async () => {
  // Kept in a variable because it has to carry the old fingerprint after the renewal.
  const known = connection();
  const stream = await service.stream(known, path);
  library.addresses[0].renew();
  // Forgets the login of the first stream, so that the empty list below speaks only of what came
  // after the renewal.
  library.received.length = 0;
  await assert.rejects(service.stream(known, path), { code: NOT_APPROVED, message: /has changed/ });
  // A new service has no session or agent to fall back on, which covers the first connection; the
  // line above covers a later one.
  await assert.rejects(new RecordMediaLibraryService().list(known), { code: NOT_APPROVED });
  assert.deepEqual(library.received, []);
  stream.body.destroy();

  // Here connection() is called after the renewal and reads the fingerprint anew, so the refusal
  // is about the time and not about approval.
  library.addresses[0].renew(drawTlsIdentity(['127.0.0.2'], new Date(Date.now() - 60_000)));
  await assert.rejects(service.list(connection()), /not valid at the current time/);
});

test('of two addresses a certificate passes that this computer trusts for it', async () => {
  const [main, second] = library.addresses;
  second.renew(trusted);
  // An empty fingerprint is allowed because a second address is set. The undefined one vanishes in
  // JSON.stringify, so neither address has an approval of its own and only the system's trust is
  // left.
  const unapproved = { fingerprint: '', vpnFingerprint: undefined };
  assert.equal((await service.test(withSecond(unapproved))).total, 1);
  assert.equal(service.routeStatus(withSecond(unapproved)).active, 'vpn');
  // The same certificate that passed at the second address fails at this one, and the second goes
  // back to one that nobody trusts.
  main.renew(trusted); // made for another address
  second.renew();
  await assert.rejects(new RecordMediaLibraryService().test(withSecond(unapproved)), /Neither address has a trusted/);
  assert.ok(!library.received.some((told) => told.includes('login') && told !== 'login'));
});

test('a file that was just uploaded and can’t be read yet says nothing against its address while another one can', async () => {
  // Answers 403 for this one file. While it is the only asset, there is nothing else by which the
  // address could prove itself.
  library.instead.set(mediaFileId(path), (_request, response) => void response.writeHead(403).end());
  await assert.rejects(service.test(withSecond()), /internal: Record file verification failed \(HTTP 403\)/);
  library.records.addAsset({ path: join(home, 'long.mp4'), duration: 60 });
  // The first file still answers 403; the second asset alone lets the test pass.
  assert.equal((await service.test(withSecond())).total, 2);
});

test('the second address takes over from one that went silent, and a locked one is used without asking the first', async () => {
  const [main, second] = library.addresses;
  // Left open while its address falls silent, so that the switch happens with a clip still being
  // played.
  const onAir = await service.stream(withSecond(), path);
  assert.equal(service.routeStatus(withSecond()).active, 'internal');
  main.isSilent = true;
  assert.equal(await lengthOf(service.stream(withSecond(), path)), LONG);
  assert.equal(service.routeStatus(withSecond()).active, 'vpn');
  onAir.body.destroy();

  let stored: string | null = null;
  // The callback receives the route that is active at this moment, which is the one to be stored.
  service.setRouteLock(withSecond(), true, (route) => {
    stored = route;
  });
  assert.equal(stored, 'vpn');
  const afterRestart = new RecordMediaLibraryService();
  // Counts connections before the locked service starts; an equal count afterwards shows that the
  // first address wasn't even tried.
  const asked = main.connections;
  assert.equal(await lengthOf(afterRestart.stream(withSecond({ lockedRoute: 'vpn' }), path)), LONG);
  assert.equal(main.connections, asked);
  assert.ok(second.connections > 0);
  // A service that hasn't connected yet refuses the lock with 409.
  assert.throws(() => new RecordMediaLibraryService().setRouteLock(withSecond(), true, () => {}), { statusCode: 409 });
});

test('the second address takes over also from one that went silent while no session was open', async () => {
  await service.test(withSecond());
  library.dropSockets();
  library.addresses[0].isSilent = true;
  // Not awaited, so that the second request overlaps with the first; both must get the whole file
  // through the second address.
  const picture = lengthOf(service.stream(withSecond(), path));
  await setTimeout(100); // its sound is asked for a moment later
  assert.deepEqual(await Promise.all([picture, lengthOf(service.stream(withSecond(), path))]), [LONG, LONG]);
  assert.equal(service.routeStatus(withSecond()).active, 'vpn');
});

test('a change is refused when somebody else was quicker', async () => {
  const { records } = library;
  const name = `${mediaAssetId(path)}:general.tags`;
  const write = mock.method(records, 'write');
  // Slips a foreign change in just before the service's own write arrives, then passes that write
  // on unchanged. The service has read the old tags by then, so its write has to fail and leave
  // the other value in place.
  write.mock.mockImplementationOnce((...change: Parameters<typeof records.write>) => {
    records.change(name, { value: ['theirs'] });
    return records.write(...change);
  });
  await assert.rejects(service.updateTags(connection(), path, ['ours'], []), { statusCode: 409 });
  assert.deepEqual(records.valueOf(name), { value: ['theirs'] });
});

test('what no library could do is refused while none can be reached', async () => {
  // With no library to answer, a status of 400 can come only from checks that run before a
  // connection is needed.
  library.close();
  const file = { name: 'clip', size: 1, read: () => createReadStream(join(home, 'long.mp4')) };
  // Each input breaks one rule: a tag that isn't accepted, a name of 241 characters, an identifier
  // with a colon, a file name without an extension.
  const refused: [Promise<unknown>, string][] = [
    [service.updateTags(connection(), path, ['NXT-ours'], []), 'Invalid media tags'],
    [service.createCollection(connection(), 'x'.repeat(241)), 'Invalid collection name'],
    [service.addToCollection(connection(), path, 'a:b'), 'Invalid collection identifier'],
    [service.upload(connection(), file), 'The upload needs a valid file name and extension'],
  ];
  for (const [asked, message] of refused) await assert.rejects(asked, { statusCode: 400, message });
});

test('a library that fails twice in one breath ends a change with the first reason', async () => {
  // The line counts as open but sends nothing, so the change stays pending until failAll ends it.
  const writes = new RecordWrites({ isOpen: true, userId: 'ann', send: () => {} });
  const change = writes.change('title', (value) => value, {});
  for (const reason of ['first', 'second']) writes.failAll(new Error(reason));
  await assert.rejects(change, /first/);
});

test('a library learns what kind of file comes, and a cancelled upload tells what may remain', async () => {
  const cancelling = new AbortController();
  // Cancels at the first PATCH, when the file has been announced and part of it may have arrived.
  library.events.on('request', (told) => told.startsWith('PATCH') && cancelling.abort(new Error('Upload cancelled')));
  const file = { name: 'New.MP4', size: LONG, read: () => createReadStream(join(home, 'long.mp4')) };
  const upload = service.upload(connection(), file, { signal: cancelling.signal });
  await assert.rejects(upload, {
    statusCode: 502,
    message: 'Upload cancelled (an incomplete upload may remain on the server)',
  });
  assert.ok(library.received.some((told) => told.startsWith('announced name New.MP4,type video/mp4,')));
  // Only the asset from beforeEach is listed: an upload writes its records after the content, so a
  // cancelled one leaves no asset behind.
  assert.equal((await service.list(connection())).length, 1);
});

test('a library that is too large is refused, and files that nobody can vouch for are named', async () => {
  // Matches the path of every served file, so not one can be verified and the whole listing is
  // refused.
  library.instead.set('/webdav/', (_request, response) => void response.writeHead(503).end());
  await assert.rejects(service.list(connection(), { verifyFiles: true }), /could not be verified; the current index/);
  library.records.addAsset({ path: join(home, 'long.mp4'), fileId: 'fine.mp4', duration: 60 });
  library.instead.clear();
  // Now only the first file fails. The listing keeps the other one and names this path as
  // unverified instead of failing.
  library.instead.set(path.split('~')[1]!, (_request, response) => void response.writeHead(503).end());
  const listing = await service.list(connection(), { verifyFiles: true });
  assert.deepEqual([listing.length, listing.unverifiedPaths], [1, [path]]);
  // One more than the limit; the claimed total is enough, without so many assets.
  library.records.claimedTotal = 10_001;
  await assert.rejects(service.list(connection()), /exceeds the 10000 item indexing limit/);
});

test('a picture that isn’t drawn in time fails alone; silence about anything else ends the session', async (test) => {
  // Time moves only through tick from here on, so reads must be started before it and awaited
  // after it.
  test.mock.timers.enable({ apis: ['setTimeout'] });
  let ended = 0;
  const line = { isOpen: true, userId: '', send: () => {} };
  const reads = new RecordReads(line, () => {
    ended += 1;
  });
  const accepts = () => true;
  // The rendered read rejects and the optional one fulfils, yet neither ends the session.
  const late = [reads.read('poster', accepts, { rendered: true }), reads.read('date', accepts, { optional: true })];
  const settled = Promise.allSettled(late);
  test.mock.timers.tick(15_000);
  assert.deepEqual([(await settled).map(({ status }) => status), ended], [['rejected', 'fulfilled'], 0]);
  // Without either option the same 15 seconds of silence end the session as well.
  const title = assert.rejects(reads.read('title', accepts, {}));
  test.mock.timers.tick(15_000);
  await title;
  assert.equal(ended, 1);
});

test('a path names an asset and its file, and nothing outside the library', () => {
  // The tilde of the asset is escaped, so the first one in a path is always the separator.
  assert.equal(mediaPathOf('a~b/ü', 'A1b-c.mp4'), 'a%7Eb%2F%C3%BC~A1b-c.mp4');
  assert.deepEqual([mediaAssetId('a%7Eb~A1b.mp4'), webdavPath('x~A1b.mp4')], ['a~b', '/webdav/a/1/b/A1b.mp4']);
  // In turn: no separator, no asset, a file name under three characters, a slash, two dots, a
  // broken escape, and a colon in the asset.
  for (const wrong of ['A1b.mp4', '~A1b.mp4', 'x~A1', 'x~A1b/../c', 'x~A1b..c', '%~A1b.mp4', 'a:b~A1b.mp4']) {
    assert.throws(() => mediaAssetId(wrong), { statusCode: 400 }, wrong);
  }
});
