import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { mkdirSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, before, mock, test } from 'node:test';
import { inspect } from 'node:util';
import { registerAccount, type TestAccount } from '../../../../tests/support/accounts.ts';
import { type RecordLibraryStandIn, startRecordLibrary } from '../../../../tests/support/devices/recordLibrary.ts';
import { openServerHere } from '../../../../tests/support/openServerHere.ts';
import type { MediaListingAnswer } from '../../../shared/media.ts';
import type { CertificateReview, RecordCollectionsAnswer } from '../../../shared/recordLibrary.ts';
import type { SourceTest } from '../../../shared/switchers.ts';

const { home, container, url, close } = await openServerHere();

/** Everything that anybody was told, on the way out of the server or in its log. */
const told: string[] = [];
let library: RecordLibraryStandIn;
let operator: TestAccount;
/**
 * The address of all connections, set before the tests; the next variable is that of the one
 * library, known only once the first test has added it.
 */
let sources: string;
let source: string;
/**
 * Listed by the second test and not refreshed afterwards, so later uploads and hidden clips do not
 * change it.
 */
let clips: MediaListingAnswer['clips'];

/**
 * Sends POST when there is a body and GET otherwise, unless a method is named. The raw text is
 * kept before it is parsed, so even an answer that is no JSON and fails the test has been
 * recorded.
 */
async function ask<Answer>(path: string, body?: object, method = body ? 'POST' : 'GET'): Promise<[number, Answer]> {
  const answer = await fetch(`${sources}${path}`, {
    method,
    headers: { ...operator.headers, ...(body && { 'Content-Type': 'application/json' }) },
    ...(body && { body: JSON.stringify(body) }),
  });
  const text = await answer.text();
  told.push(text);
  return [answer.status, JSON.parse(text)];
}
/**
 * Uses the render token in the address instead of the operator's headers, and hands back the
 * untouched response, since a stream's bytes are no JSON. These answers are not added to what was
 * told.
 */
const stream = (path: string, more = '', init: RequestInit = {}) =>
  fetch(`${source}/stream?path=${encodeURIComponent(path)}&renderToken=${operator.render_token}${more}`, init);

before(async () => {
  // Replaces the console's methods, so the server's messages land in the list instead of the
  // terminal. The depth matters: inspect stops at 2 by default and would print deeper values as
  // [Object], where a secret could not be found.
  for (const level of ['log', 'warn', 'error'] as const) {
    mock.method(console, level, (...words: unknown[]) => told.push(inspect(words, { depth: 9 })));
  }
  // A moving picture of 4 seconds at 25 frames, thus 100 frames, and a tone of the same length.
  // Each becomes its own "-f lavfi -i ..." group, so the picture is input 0 and the tone input 1.
  const lavfi = ['testsrc2=size=320x180:rate=25:duration=4', 'sine=frequency=440:duration=4'];
  const inputs = lavfi.flatMap((input) => ['-f', 'lavfi', '-i', input]);
  const make = (name: string, ...codecs: string[]) =>
    execFileSync('ffmpeg', ['-loglevel', 'error', ...inputs, ...codecs, join(home, name)]);
  make('clip.mp4', '-c:v', 'libx264', '-pix_fmt', 'yuv420p', '-c:a', 'aac');
  make('clip.mov', '-c:v', 'prores_ks', '-c:a', 'pcm_s16le');
  // Maps only the audio of input 1, which leaves the picture out.
  make('horn.wav', '-map', '1:a');
  library = await startRecordLibrary();
  // Marked from second 1 to 3 of a file of 4 seconds, so its length is expected to be 2 wherever
  // it is told. The tag nxt-a is there to be withheld from the operator, and the title to carry
  // letters beyond ASCII.
  library.records.addAsset({ path: join(home, 'clip.mp4'), title: 'Été 青', start: 1, end: 3, tags: ['nxt-a', 'sea'] });
  library.records.addAsset({ path: join(home, 'clip.mov') });
  library.records.addAsset({ path: join(home, 'horn.wav') });
  // A file id that climbs out of its folder. The connection test counts this asset, but the
  // listings must leave it out.
  library.records.addAsset({ path: join(home, 'clip.mp4'), title: 'Unusable', fileId: '../clip.mp4' });
  sources = `${url}/api/tricaster-connections`;
  operator = await registerAccount(url, 'operator@example.com');
});
after(async () => {
  library.close();
  await close();
});

test('an operator compares the certificate, adds the library, and finds out when it has changed', async () => {
  const [main, second] = library.addresses;
  const [, review] = await ask<CertificateReview>('/record-certificate', { url: main.url });
  // The review gives the fingerprint without colons and in small letters: AB:CD would be told as
  // abcd.
  assert.equal(review.fingerprint, main.fingerprint.replaceAll(':', '').toLowerCase());
  const entry = { name: 'Archive', url: main.url, sourceType: 'record_library' };
  const auth = `${library.username}:${library.password}`;
  // Each case is laid over an otherwise valid entry: no fingerprint, credentials without a colon,
  // the first address repeated as the second, and an address without HTTPS. All must end in 400
  // with their own message.
  const refused: [object, RegExp][] = [
    [{ auth }, /certificate approval are required/],
    [{ auth: 'nobody', certificateFingerprint: main.fingerprint }, /username:password/],
    [{ auth, certificateFingerprint: main.fingerprint, vpnUrl: main.url }, /Invalid VPN address/],
    [{ auth, certificateFingerprint: main.fingerprint, url: 'http://127.0.0.2' }, /require HTTPS/],
  ];
  for (const [wrong, message] of refused) {
    const [status, { error }] = await ask<{ error: string }>('', { ...entry, ...wrong });
    assert.deepEqual([status, message.test(error)], [400, true], error);
  }
  const [, { connection }] = await ask<{ connection: { id: number } }>('', {
    ...entry,
    auth,
    certificateFingerprint: main.fingerprint,
  });
  source = `${sources}/${connection.id}`;
  const [, found] = await ask<SourceTest>(`/${connection.id}/test`);
  // All four assets count here, the unusable one too.
  assert.deepEqual([found.ok, found.clipCount], [true, 4]);

  // Without new credentials the stored ones stay, and a second address joins the first.
  await ask(`/${connection.id}`, { ...entry, vpnUrl: second.url }, 'PUT');
  // The second address is stored by now, but without a fingerprint. There is nothing to compare
  // with, so the certificate neither matches nor counts as changed.
  const never = { url: second.url, connectionId: connection.id };
  const [, waiting] = await ask<CertificateReview>('/record-certificate', never);
  assert.deepEqual([waiting.matchesApproved, waiting.changed], [false, false], 'nobody has approved any');
  const change = { ...entry, vpnUrl: second.url, vpnCertificateFingerprint: second.fingerprint };
  await ask(`/${connection.id}`, change, 'PUT');
  const [, again] = await ask<SourceTest>(`/${connection.id}/test`);
  assert.deepEqual(again.recordRoute, { vpnUrl: second.url, active: 'internal', locked: false });

  const asked = { url: main.url, connectionId: connection.id };
  const [, same] = await ask<CertificateReview>('/record-certificate', asked);
  // The same question is asked before and after the renewal, so the certificate is the only thing
  // that differs: first it matches, then it counts as changed.
  main.renew();
  const [, other] = await ask<CertificateReview>('/record-certificate', asked);
  assert.deepEqual(
    [same.matchesApproved, same.changed, other.matchesApproved, other.changed],
    [true, false, false, true],
  );
  // Approves the renewed certificate, so that the following tests do not work with an outdated
  // approval.
  await ask(`/${connection.id}`, { ...change, certificateFingerprint: other.fingerprint }, 'PUT');
});

test('its clips are listed, play in every form that an output needs, and are seen before', async () => {
  // The address ends in the connection's id, which is taken from there as text.
  const id = source.split('/').at(-1);
  const [, listing] = await ask<MediaListingAnswer>(`/${id}/media?verifyRecordFiles=1`);
  clips = listing.clips;
  assert.deepEqual(
    clips.map(({ name, type, duration }) => [name, type, duration]),
    [
      ['Été 青', 'video', 2],
      ['clip', 'video', 4],
      ['horn', 'audio', 4],
    ],
  );
  // Relies on the order just asserted: the marked clip, the ProRes file and the sound.
  const [part, mov, horn] = clips.map(({ path }) => path) as [string, string, string];

  const whole = readFileSync(join(home, 'clip.mp4'));
  // Everything from byte 5 on has to equal the original file, although the clip is marked. The
  // marks do not cut the bytes; they travel in headers, as the HEAD request below shows with 1 and
  // 3 beside the full length.
  const range = await stream(part, '&ndi=1', { headers: { Range: 'bytes=5-' } });
  assert.deepEqual([range.status, Buffer.from(await range.arrayBuffer()).equals(whole.subarray(5))], [206, true]);
  const probe = await stream(part, '', { method: 'HEAD' });
  const seconds = ['x-torva-record-start', 'x-torva-record-end'].map((name) => probe.headers.get(name));
  assert.deepEqual([probe.headers.get('content-length'), ...seconds], [String(whole.length), '1', '3']);
  // The first two need a conversion of the ProRes file, one of them with transparency, and the
  // third wants only the sound from second 1 on. The bound of 1000 bytes catches a 200 that
  // carries next to nothing.
  const forms: [string, string, string][] = [
    [mov, '&ndi=1', 'video/mp4'],
    [mov, '&ndi=1&preserveAlpha=1', 'video/webm'],
    [part, '&audio=1&start=1', 'audio/x-matroska'],
  ];
  for (const [path, flags, type] of forms) {
    const answer = await stream(path, flags);
    const { byteLength } = await answer.arrayBuffer();
    assert.deepEqual([answer.status, answer.headers.get('content-type'), byteLength > 1000], [200, type, true], flags);
  }
  // streamMedia refuses a GET with prepare for a record library before it looks for any file.
  assert.equal((await stream(mov, '&ndi=1&preserveAlpha=1&prepare=1')).status, 501);

  const pictures: [string, string, string][] = [
    [part, 'icon', 'image/jpeg'],
    [part, 'icon?time=0.5', 'image/jpeg'],
    [horn, 'waveform', 'image/svg+xml'],
  ];
  for (const [path, what, type] of pictures) {
    // Some entries bring a query of their own: "icon?time=0.5" is continued with "&path=", plain
    // "icon" with "?path=".
    const at = `${source}/${what}${what.includes('?') ? '&' : '?'}path=${encodeURIComponent(path)}`;
    const answer = await fetch(at, { headers: operator.headers });
    assert.deepEqual([answer.status, answer.headers.get('content-type')], [200, type], what);
  }
  const [, measured] = await ask<{ duration: number }>(`/${id}/duration`, { path: part });
  // The distance between the marks, 3 - 1, and not the 4 seconds of the file.
  assert.equal(measured.duration, 2);
});

test('tags, collections, uploads and hidden clips are the library’s own, and nobody is overwritten', async () => {
  const id = source.split('/').at(-1);
  const { path } = clips[0]!;
  const metadata = `/${id}/record-library/metadata`;
  const [, before] = await ask<{ tags: string[] }>(`${metadata}?path=${encodeURIComponent(path)}`);
  // The stored tags also hold nxt-a, which the operator is not shown.
  assert.deepEqual(before.tags, ['sea']);
  // Sent twice on purpose. The first time the expected tags still hold; afterwards they are sea
  // and boats, so the same request is outdated and gets 409.
  const change = { path, tags: ['sea', ' boats ', 'boats'], expectedTags: ['sea'] };
  assert.equal((await ask(metadata, change, 'PATCH'))[0], 200);
  assert.equal((await ask(metadata, change, 'PATCH'))[0], 409);
  // The general route for changing media refuses to touch the library's tags.
  assert.equal((await ask(`/${id}/media-library`, { path, tags: [] }, 'PATCH'))[0], 403);
  // Spaces are trimmed and the double is dropped, while nxt-a survives although the request never
  // mentioned it.
  assert.deepEqual(library.records.valueOf('asset~1:general.tags'), { value: ['nxt-a', 'sea', 'boats'] });

  const [, { collection }] = await ask<{ collection: { id: string } }>(`/${id}/media-library/collections`, {
    folder: 'Regatta',
  });
  const add = { path, collectionId: collection.id };
  // Adding a clip again is no error, but the collection must hold it once, as its stored items
  // show below.
  for (const _twice of [1, 2]) assert.equal((await ask(`/${id}/record-library/collections`, add))[0], 200);
  const [, { collections }] = await ask<RecordCollectionsAnswer>(`/${id}/record-library/collections`);
  assert.deepEqual(collections, [{ id: collection.id, name: 'Regatta', writable: true }]);
  assert.deepEqual(library.records.valueOf(`${collection.id}:pipeline.items`), { value: ['asset~1'] });

  const form = new FormData();
  // The capital extension is part of the test: the file must be taken as sound and listed as New
  // Horn, without its ending.
  form.set('files', new File([readFileSync(join(home, 'horn.wav'))], 'New Horn.WAV'));
  form.set('tags', 'sea');
  const uploaded = await fetch(`${source}/media-library/upload`, {
    method: 'POST',
    headers: operator.headers,
    body: form,
  });
  const { items } = (await uploaded.json()) as { items: { path: string; name: string }[] };
  assert.deepEqual([uploaded.status, items[0]?.name], [201, 'New Horn']);
  // Asks for the length of what was just uploaded, which shows that the new clip can be read back
  // from the library.
  const [, brought] = await ask<{ duration: number }>(`/${id}/duration`, { path: items[0]!.path });
  assert.equal(brought.duration, 4);

  // Without allowReferences the removal is refused. With it the clip is only hidden: the answer
  // says that no file was deleted, and the next listing no longer has it.
  const hide = (more = {}) => ask<object>(`/${id}/media-library`, { path, ...more }, 'DELETE');
  assert.equal((await hide())[0], 409);
  const gone = { success: true, deletedFile: false, hiddenFromLibrary: true };
  assert.deepEqual(await hide({ allowReferences: true }), [200, gone]);
  const [, { clips: left }] = await ask<MediaListingAnswer>(`/${id}/media`);
  assert.deepEqual(
    left.map(({ name }) => name),
    ['clip', 'horn', 'New Horn'],
  );
});

test('files are copied to and from it, compared, and never brought there with a rundown', async () => {
  // Needed as a number here, because it is compared strictly with the connectionId in a
  // confirmation.
  const id = Number(source.split('/').at(-1));
  const service = container.resolve('tricasterConnectionService');
  const folder = join(home, 'Clips');
  mkdirSync(folder);
  // Added through the service itself, not over HTTP, as a plain folder inside the server's home.
  const disk = service.addConnection(operator.id, null, 'Disk', folder, { sourceType: 'local_folder' }).id;
  const mediaId = `media_${'a'.repeat(24)}`;
  // The last clip of the earlier listing, so the original horn and not the one uploaded later.
  const horn = clips.at(-1)!;
  type Copied = { confirmation: { path: string; connectionId: number } };
  const fetched = { path: horn.path, name: horn.name, mediaId, destinationId: disk };
  const [, { confirmation }] = await ask<Copied>(`/${id}/media-library/transfer`, fetched);
  // The confirmed path can be opened directly, since this destination is a folder on the same
  // disk; the copy has to be equal byte for byte.
  assert.deepEqual(readFileSync(confirmation.path), readFileSync(join(home, 'horn.wav')));
  const brought = { path: confirmation.path, name: 'Back', mediaId, destinationId: id };
  const [status, answer] = await ask<Copied>(`/${disk}/media-library/transfer`, brought);
  assert.deepEqual([status, answer.confirmation.connectionId], [200, id]);

  // Of the two connections this file adds, only the library remains. It also received a copy under
  // this mediaId, yet publishing must report the media as missing and end in 409.
  service.deleteConnection(disk);
  const [refused, { missing }] = await ask<{ missing: { reason: string }[] }>('/media-library/publish-playlist', {
    mediaIds: [mediaId],
  });
  assert.equal(refused, 409);
  assert.match(missing[0]!.reason, /No reachable/);
});

test('an address is kept for a broadcast, copies stay usable, and the library’s password is told to nobody', async () => {
  const id = source.split('/').at(-1);
  const lock = (locked: boolean) => ask<object>(`/${id}/record-route-lock`, { locked }, 'PUT');
  const { path } = clips[1]!;
  // Copied before the lock is set, so that the stream below can be answered from the copy, which
  // its header tells with "hit".
  await ask(`/${id}/record-cache`, { path });
  const [status, { recordRoute }] = (await lock(true)) as [number, { recordRoute: { locked: boolean } }];
  assert.deepEqual([status, recordRoute.locked], [200, true]);
  // A connection whose route is locked cannot be deleted.
  assert.equal((await ask(`/${id}`, undefined, 'DELETE'))[0], 409);
  assert.equal((await stream(path)).headers.get('x-torva-record-cache'), 'hit');
  assert.equal((await lock(false))[0], 200);

  // Fetches the list of connections just to have its text among everything told.
  await ask('');
  // Searches every file under the server's home, binary ones too. Reading as latin1 turns each
  // byte into one character, so nothing is lost and plain ASCII secrets can be found anywhere.
  const files = readdirSync(home, { recursive: true, withFileTypes: true }).filter((file) => file.isFile());
  const stored = files.map(({ parentPath, name }) => readFileSync(join(parentPath, name), 'latin1'));
  for (const secret of [library.password, ...library.tokens]) {
    assert.ok(![...told, ...stored].some((text) => text.includes(secret)), secret);
  }

  // Whoever lost the key of the credentials still sees his sources, and can delete them.
  container.resolve('tricasterConnectionService').updateConnectionAuth(Number(id), 'lost');
  const [, { connections }] = await ask<{ connections: object[] }>('');
  assert.ok(!('recordRoute' in connections[0]!));
  assert.equal((await ask(`/${id}`, undefined, 'DELETE'))[0], 200);
});
