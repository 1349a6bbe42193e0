/*
 * Drives the media library routes of a running server over HTTP and checks what they leave on
 * disk, in the library answer and in the services of the container. One account and one local
 * folder source, set up before the first test, serve the whole run, so files and entries pile up
 * from test to test. The first test counts the whole library and the kinds of change reported so
 * far, so it has to run before anything else is uploaded. Later tests use file names and folders
 * of their own, or empty the list of changes first.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdirSync, readdirSync, readFileSync, statSync, symlinkSync, writeFileSync } from 'node:fs';
import { request as httpRequest } from 'node:http';
import { join } from 'node:path';
import { after, before, mock, test } from 'node:test';
import { setTimeout } from 'node:timers/promises';
import { postJson, registerAccount, type TestAccount } from '../../../../tests/support/accounts.ts';
import { openServerHere } from '../../../../tests/support/openServerHere.ts';
import { sharePool } from '../../../../tests/support/sharePool.ts';
import type {
  LibraryChangedEvent,
  MediaChangeAnswer,
  MediaLibraryAnswer,
  MediaLibraryItem,
  MediaUploadAnswer,
  PublishAnswer,
} from '../../../shared/mediaLibrary.ts';

const { home, container, url, close } = await openServerHere();

const folder = join(home, 'Clips');
/**
 * Uploads pass through this folder before they reach their source. It may not exist before the
 * first upload, so staged answers with an empty list then.
 */
const staging = join(home, 'torva-media-uploads');
const staged = () => (existsSync(staging) ? readdirSync(staging) : []);
/**
 * Actions of the libraryChanged events, in the order in which they were emitted. It is shared by
 * the tests, so one that compares exact contents has to empty it first.
 */
const changes: string[] = [];
let operator: TestAccount;
let sources: string;
let source: string;

before(async () => {
  mkdirSync(folder);
  // A file beside the source and a link to it from inside: the last test tries to delete both ways
  // and then reads the word "secret" back.
  writeFileSync(join(home, 'outside.mp4'), 'secret');
  symlinkSync(join(home, 'outside.mp4'), join(folder, 'link.mp4'));
  operator = await registerAccount(url, 'operator@example.com');
  sources = `${url}/api/tricaster-connections`;
  const connections = container.resolve('tricasterConnectionService');
  const { id } = connections.addConnection(operator.id, null, 'Clips', folder, { sourceType: 'local_folder' });
  source = `${sources}/${id}`;
  const hub = container.resolve('socketHandler');
  // The method is bound before it is replaced, so the wrapper below still reaches the real one and
  // events go out as usual. Calling hub.emitToUser inside the wrapper would call the wrapper
  // again.
  const emit = hub.emitToUser.bind(hub);
  mock.method(hub, 'emitToUser', (event: 'libraryChanged', payload: LibraryChangedEvent, user: number) => {
    if (event === 'libraryChanged') changes.push(payload.action);
    emit(event, payload, user);
  });
});
after(async () => {
  await close();
});

/**
 * Sends one multipart form, with the fields ahead of the files, and lays the HTTP status beside
 * the fields of the answer. A refusal doesn't throw: its status and error text can be compared
 * like those of a success.
 */
async function upload(files: Record<string, string>[], fields: Record<string, string> = {}) {
  const form = new FormData();
  for (const [name, value] of Object.entries(fields)) form.append(name, value);
  for (const { name, text } of files) form.append('files', new Blob([text!], { type: 'video/mp4' }), name);
  const answer = await fetch(`${source}/media-library/upload`, {
    method: 'POST',
    body: form,
    headers: operator.headers,
  });
  return { status: answer.status, ...((await answer.json()) as MediaUploadAnswer & { error?: string }) };
}
const change = (method: string, body: object) =>
  fetch(`${source}/media-library`, {
    method,
    body: JSON.stringify(body),
    headers: { ...operator.headers, 'Content-Type': 'application/json' },
  });
const library = async () =>
  (await (await fetch(`${sources}/media-library`, { headers: operator.headers })).json()) as MediaLibraryAnswer;

test('twenty uploads of one name at once are twenty files, each known with its tags', async () => {
  // The content of each file is the number of its upload. Promise.all keeps the order of the
  // requests, so the nth answer has to name a file that holds n; two uploads that shared a path
  // would show up as a wrong number.
  const names = Array.from({ length: 20 }, (_, index) => String(index));
  // The folder comes with a backslash and is expected back as News/2024. The tags come as a JSON
  // text: "a,b" is split at the comma and "#c" loses its sign, which gives a, b and c.
  const fields = { folder: 'News\\2024', tags: '["a,b","#c"]' };
  const answers = await Promise.all(names.map((text) => upload([{ name: 'été.mp4', text }], fields)));
  assert.deepEqual(new Set(answers.map(({ status }) => status)), new Set([201]));
  const items = answers.flatMap((answer) => answer.items);
  assert.deepEqual(
    items.map(({ path }) => readFileSync(path, 'utf8')),
    names,
  );
  assert.deepEqual(
    [items[0]!.tags, items[0]!.virtualFolder, items[0]!.source],
    [['a', 'b', 'c'], 'News/2024', 'uploaded'],
  );
  assert.equal(readdirSync(join(folder, 'News/2024')).length, 20);
  assert.equal((await library()).items.length, 20);
  // The set reduces the recorded events to their kinds, so this proves that uploads were reported
  // and nothing else, not how many events there were.
  assert.deepEqual([staged(), new Set(changes)], [[], new Set(['upload'])]);
  // 0o002 is the write permission for users who are neither the owner nor in the group.
  assert.ok(statSync(staging).mode & 0o002, 'other users of this computer upload there, too');
});

test('a cancelled upload leaves nothing behind', async (t) => {
  // The mock belongs to this test and ends with it. It counts what is logged as an error, because
  // a sender who gives up is an ordinary event.
  const logged = t.mock.method(console, 'error', () => {});
  const headers = { ...operator.headers, 'Content-Type': 'multipart/form-data; boundary=x' };
  const sending = httpRequest(`${source}/media-library/upload`, { method: 'POST', headers });
  // Destroying a request that has no answer yet makes it emit an error, which would end the test
  // run if nobody listened.
  sending.on('error', () => {});
  // The part is opened but its closing boundary never follows, so the server is still waiting for
  // more of the file when the connection goes.
  sending.write('--x\r\nContent-Disposition: form-data; name="files"; filename="half.mp4"\r\n\r\n');
  sending.write(Buffer.alloc(1024 * 1024));
  // The request is cancelled once something lies in the staging folder. Cancelled earlier, there
  // might be nothing to clean up and the test would prove nothing.
  while (staged().length === 0) await setTimeout(5);
  sending.destroy();
  while (staged().length > 0) await setTimeout(5);
  assert.equal(logged.mock.callCount(), 0, 'nothing went wrong');
  assert.ok(!readdirSync(folder).includes('half.mp4'));
});

test('an upload whose form breaks off is refused, and leaves nothing behind', async () => {
  // The closing --x-- is absent here too, but the request itself is complete, so the server can
  // tell that the form is cut short and still has a connection to answer on.
  const body = '--x\r\nContent-Disposition: form-data; name="files"; filename="cut.mp4"\r\n\r\nhalf';
  const headers = { ...operator.headers, 'Content-Type': 'multipart/form-data; boundary=x' };
  const answer = await fetch(`${source}/media-library/upload`, { method: 'POST', headers, body });
  assert.deepEqual(
    [answer.status, await answer.json()],
    [400, { error: "The upload can't be read: Unexpected end of form" }],
  );
  assert.deepEqual([staged(), readdirSync(folder).includes('cut.mp4')], [[], false]);
});

test('a file moves with all that is known of it, and is deleted for good', async () => {
  // Both clips have the same name in different collections. Moving the first into Archive meets
  // the second there, so it has to become clip-2.mp4 and must not replace the other.
  const [clip] = (await upload([{ name: 'clip.mp4', text: 'clip' }], { folder: 'Live' })).items;
  await upload([{ name: 'clip.mp4', text: 'other' }], { folder: 'Archive' });
  changes.length = 0;
  // The collection is the one where the file already lies: name and tags are saved, but no move is
  // reported. The next request gives the collection as folder instead of virtualFolder, which the
  // route takes as well, and leaves out name and tags, which have to survive.
  await change('PATCH', { path: clip!.path, name: 'Opening', tags: ['a'], virtualFolder: 'Live' });
  assert.deepEqual(changes, [], 'it lies there already');
  const answer = (await (await change('PATCH', { path: clip!.path, folder: 'Archive' })).json()) as MediaChangeAnswer;
  const { id, path, name, tags, mediaId, size, virtualFolder } = answer.item;
  const moved = join(folder, 'Archive/clip-2.mp4');
  assert.deepEqual([id, path, name, tags, mediaId], [clip!.id, moved, 'Opening', ['a'], clip!.mediaId]);
  // The size is 4 because the moved file holds the text "clip", not the "other" that lay in
  // Archive before.
  assert.deepEqual([size, virtualFolder, changes], [4, 'Archive', ['move']]);
  const deleted = { success: true, deletedMetadata: true, deletedFile: true, hiddenFromLibrary: false };
  assert.deepEqual(await (await change('DELETE', { path })).json(), deleted);
  assert.deepEqual(readdirSync(join(folder, 'Archive')), ['clip.mp4']);
});

test('every rundown that plays a file follows it into another folder', async () => {
  const [song, other] = (
    await upload([
      { name: 'song.mp4', text: 'song' },
      { name: 'other.mp4', text: 'other' },
    ])
  ).items;
  const rowOf = (path: string, id: number) => ({
    id,
    template: '__tricaster__',
    connectionId: song!.connectionId,
    path,
  });
  // The third row has the path of the song but belongs to connection 99. A path means something
  // only together with its connection, so this row has to keep the old path when the song moves.
  const rows = [rowOf(song!.path, 1), rowOf(other!.path, 2), { ...rowOf(song!.path, 3), connectionId: 99 }];
  const rundowns = container.resolve('projectService');
  for (const name of ['Morning', 'Evening']) rundowns.savePlaylist(operator.id, name, rows);
  const answer = (await (await change('PATCH', { path: song!.path, folder: 'Music' })).json()) as MediaChangeAnswer;
  assert.equal(answer.item.path, join(folder, 'Music/song.mp4'));
  for (const name of ['Morning', 'Evening']) {
    // A loaded row may carry its path as tricasterPath or as path, and the first counts where both
    // are present.
    const paths = rundowns.loadPlaylist(operator.id, name).map(({ tricasterPath, path }) => tricasterPath ?? path);
    assert.deepEqual(paths, [answer.item.path, other!.path, song!.path], name);
  }
});

test('rows, names and tags follow a source whose folder has another place today', async () => {
  const [stick, again] = [join(home, 'Stick'), join(home, 'Stick 1')];
  for (const path of [stick, again, join(again, 'Inner')]) mkdirSync(path);
  const service = container.resolve('tricasterConnectionService');
  const { id } = service.addConnection(operator.id, null, 'Stick', stick, { sourceType: 'local_folder' });
  const said = { name: 'Opening', tags: ['promo'] };
  // The file itself is never made. What is tested is how the stored paths in the entry and in the
  // rundown row are carried over when the address of the source changes.
  service.upsertMediaLibraryItem(operator.id, null, id, join(stick, 'DCIM/a.mp4'), said);
  const rundowns = container.resolve('projectService');
  const row = { id: 1, template: '__tricaster__', connectionId: id, tricasterPath: join(stick, 'DCIM/a.mp4') };
  rundowns.savePlaylist(operator.id, 'Trip', [row]);
  // Each pair is the folder that the source is given and the folder under which the clip is then
  // expected. Going from Stick to Stick 1 takes the paths along. Narrowing the source to Stick
  // 1/Inner leaves them under Stick 1, since the clip was not known inside Inner, and widening it
  // again finds them unchanged. The last pair brings them back to Stick.
  for (const [url, place] of [
    [again, again],
    [join(again, 'Inner'), again],
    [again, again],
    [stick, stick],
  ] as const) {
    const body = JSON.stringify({ name: 'Stick', url, sourceType: 'local_folder' });
    const headers = { ...operator.headers, 'Content-Type': 'application/json' };
    assert.equal((await fetch(`${sources}/${id}`, { method: 'PUT', body, headers })).status, 200);
    const path = join(place, 'DCIM/a.mp4');
    const known = service.getMediaLibraryItem(operator.id, null, id, path);
    const [played] = rundowns.loadPlaylist(operator.id, 'Trip');
    assert.deepEqual([played!.tricasterPath, known?.name, known?.tags], [path, 'Opening', ['promo']], url);
  }

  // A source that is removed and added again with the same folder gets a higher id. The row saved
  // under the old id has to come back with the new one, or the rundown would point to a source
  // that is gone.
  await fetch(`${sources}/${id}`, { method: 'DELETE', headers: operator.headers });
  const body = { name: 'Stick', url: stick, sourceType: 'local_folder' };
  const added = (await (await postJson(sources, body, operator.headers)).json()) as { connection: { id: number } };
  const [adopted] = rundowns.loadPlaylist(operator.id, 'Trip');
  assert.deepEqual([added.connection.id > id, adopted!.connectionId], [true, added.connection.id], 'added anew');
});

test('a rundown brings each of its media to a target once, and never a file that has changed', async () => {
  const shared = join(home, 'Shared');
  mkdirSync(shared);
  const connections = container.resolve('tricasterConnectionService');
  const { id: target } = connections.addConnection(operator.id, null, 'Shared', shared, { sourceType: 'local_folder' });
  const [good, changed] = (await upload(['good', 'changed'].map((text) => ({ name: `${text}.mp4`, text })))).items;
  // The file now holds other content than the upload that got this media id, so it may not be
  // published under that id.
  writeFileSync(changed!.path, 'another file');
  const publish = async (more: object) => {
    // The extra fields come last and can therefore replace the media ids or the targets of the
    // default request.
    const body = { mediaIds: [good!.mediaId, 'nonsense'], targetConnectionIds: [target], ...more };
    const answer = await postJson(`${sources}/media-library/publish-playlist`, body, operator.headers);
    return { status: answer.status, ...((await answer.json()) as PublishAnswer) };
  };
  // Two requests at once: whichever comes second has to find the copy of the first instead of
  // making another. Which of them that is stays open, so the first file is taken from both lists
  // together.
  const both = await Promise.all([publish({}), publish({})]);
  const [published, available] = both.map((answer) => [...answer.published, ...answer.available][0]!);
  assert.deepEqual([published!.path, available!.path], [join(shared, 'good.mp4'), join(shared, 'good.mp4')]);
  assert.deepEqual([published!.mediaId, readdirSync(shared)], [good!.mediaId, ['good.mp4']]);
  // When the target is the source of the file itself, the file counts as available where it lies.
  // Forcing the upload afterwards does make a second copy, which gets the next free name,
  // good-2.mp4.
  assert.deepEqual((await publish({ targetConnectionIds: [good!.connectionId] })).available[0]!.path, good!.path);
  await publish({ forceUploadMediaIds: [good!.mediaId] });
  assert.deepEqual(readdirSync(shared).sort(), ['good-2.mp4', 'good.mp4']);

  // One file that can't be published turns the whole answer into a 409, yet the good one is still
  // listed as available.
  const partial = await publish({ mediaIds: [good!.mediaId, changed!.mediaId] });
  assert.deepEqual([partial.status, partial.available.length], [409, 1]);
  assert.equal(partial.error, '1 playlist media file could not be published to shared storage');
  assert.equal(partial.missing[0]!.reason, 'Source file is not available on this device');
  const nowhere = 'No reachable TriCaster, Media Server or media folder is configured';
  assert.equal((await publish({ targetConnectionIds: [] })).missing[0]!.reason, nowhere);
  // An id that belongs to no media is not reported as a failure.
  assert.equal((await publish({ mediaIds: ['x'] })).status, 200);
});

test('a clip or still that was made anew in its place is sent again, also one of the same size', async () => {
  const target = join(home, 'Air');
  mkdirSync(target);
  const connections = container.resolve('tricasterConnectionService');
  const { id } = connections.addConnection(operator.id, null, 'Air', target, { sourceType: 'local_folder' });
  const [{ connectionId, path, mediaId }] = (await upload([{ name: 'score.bmp', text: '1:0' }])).items as [
    MediaLibraryItem,
  ];
  // Gives the contents of the published files and of those that were already there, as two lists.
  // Contents and not paths are compared, because an outdated copy could lie under the right path.
  const send = async () => {
    const body = { files: [{ connectionId, path, mediaId }], targetConnectionIds: [id] };
    const answer = await postJson(`${sources}/media-library/publish-playlist`, body, operator.headers);
    const { published, available } = (await answer.json()) as PublishAnswer;
    return [published, available].map((files) => files.map((file) => readFileSync(file.path, 'utf8')));
  };
  assert.deepEqual(await send(), [['1:0'], []]);
  assert.deepEqual(await send(), [[], ['1:0']]);
  // "2:0" is as long as "1:0", so the size alone can't show the change; "2:10" is one byte longer.
  // After each change the first request has to publish and the second has to find the new copy.
  // The media id sent along stays that of the first upload throughout.
  for (const text of ['2:0', '2:10']) {
    writeFileSync(path, text);
    assert.deepEqual(await send(), [[text], []]);
    assert.deepEqual(await send(), [[], [text]]);
  }
});

test('a rundown reaches other computers, and takes from them what this one lacks', async (t) => {
  const [pool, desk] = [join(home, 'Pool'), join(home, 'Desk')];
  for (const path of [pool, desk]) mkdirSync(path);
  const peer = await sharePool(container, new URL(sources).origin, pool);
  // Registered at once, so the peer is also closed when an assertion below fails.
  t.after(() => peer.close());
  const connections = container.resolve('tricasterConnectionService');
  const add = (sourceType: string, url: string) =>
    connections.addConnection(operator.id, null, sourceType, url, { sourceType, auth: peer.token }).id;
  const [there, here] = [add('media_server', peer.url), add('local_folder', desk)];
  const [clip] = (await upload([{ name: 'tour.mp4', text: 'tour' }], { folder: 'News' })).items;
  const publish = async (target: number) => {
    const body = { mediaIds: [clip!.mediaId], targetConnectionIds: [target] };
    const answer = await postJson(`${sources}/media-library/publish-playlist`, body, operator.headers);
    return (await answer.json()) as PublishAnswer;
  };
  assert.equal((await publish(there)).published[0]?.path, 'News/tour.mp4');
  // With the original gone, the copy that was just published to the peer is what the second
  // publish can draw on. It has to arrive under the same media id and in the same collection.
  await change('DELETE', { path: clip!.path });
  const [taken] = (await publish(here)).published;
  assert.deepEqual([taken?.mediaId, readFileSync(join(desk, 'News/tour.mp4'), 'utf8')], [clip!.mediaId, 'tour']);
});

test('what can not be is refused, and nothing outside the source is touched', async () => {
  writeFileSync(join(folder, 'a.mp4'), 'a');
  // Method, body, status and error text of each refusal. The collections fail because one climbs
  // out of the source, one has a single name of 396 characters and one would lie below a file. The
  // link exists in the folder and is still not deletable, while the path with two dots is already
  // refused on access.
  const refused: [string, object, number, string][] = [
    ['PATCH', { path: 'x.mp4', virtualFolder: '../x' }, 400, 'Collection path is invalid'],
    ['PATCH', { path: 'a.mp4', virtualFolder: 'long'.repeat(99) }, 400, 'Collection path is invalid'],
    ['PATCH', { path: 'a.mp4', virtualFolder: 'a.mp4/x' }, 400, 'Collection path is invalid'],
    ['PATCH', { path: 'gone.mp4', virtualFolder: 'x' }, 404, 'Media file no longer exists in the Media Library'],
    ['PATCH', { path: ' ' }, 400, 'Media path required'],
    ['DELETE', { path: join(folder, 'gone.mp4') }, 404, 'Media file no longer exists'],
    ['DELETE', { path: 'link.mp4' }, 400, 'Selected media path is not a deletable file'],
    ['DELETE', { path: '../outside.mp4' }, 502, 'Could not access the Local Storage file'],
  ];
  for (const [method, body, status, error] of refused) {
    const answer = await change(method, body);
    assert.deepEqual([answer.status, await answer.json()], [status, { error }]);
  }
  assert.equal((await upload([{ name: 'a.mp4', text: '' }], { folder: 'a/../..' })).status, 400);
  assert.equal((await upload([])).error, 'At least one media file is required');
  // Of a file name that contains a path, the last part is kept, and the question mark becomes an
  // underscore.
  assert.equal((await upload([{ name: '../../..x/a?b.mov', text: 'x' }])).items[0]!.path, join(folder, 'a_b.mov'));
  assert.deepEqual([staged(), readFileSync(join(home, 'outside.mp4'), 'utf8')], [[], 'secret']);
  // The spaces around the slash are dropped, on disk as well as in the answer: Promo holds a
  // folder called 2024, without a leading space.
  const made = await postJson(`${source}/media-library/collections`, { folder: 'Promo / 2024' }, operator.headers);
  assert.deepEqual([made.status, await made.json()], [201, { success: true, folder: 'Promo/2024' }]);
  assert.deepEqual((await library()).folders.slice(-1), ['Promo/2024']);
  assert.deepEqual(readdirSync(join(folder, 'Promo')), ['2024']);
});
