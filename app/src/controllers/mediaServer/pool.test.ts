/*
 * Runs the pool's HTTP routes against a real server and a real folder on disk, and checks the
 * answers together with what the files and the owner's library look like afterwards. The tests
 * share one pool, one operator account and one key, all prepared in the before hook. They depend
 * on their order: the exact listing is checked before uploads add files, and the last test moves
 * the folder away from the path that the others use. The helpers send the key by default, so a
 * test names other headers only where access itself is in question.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { connectPage, postJson, registerAccount, type TestAccount } from '../../../../tests/support/accounts.ts';
import { openServerHere } from '../../../../tests/support/openServerHere.ts';
import type { MediaCatalogPage } from '../../../shared/mediaCatalog.ts';
import type { MediaServerAnswer, PoolListing, PoolUploadResult } from '../../../shared/mediaServer.ts';

const { home, container, url: server, close } = await openServerHere();
const url = `${server}/api/media-server`;

const pool = join(home, 'Pool');
const outside = join(home, 'outside.mp4');
let token: string;
let operator: TestAccount;

before(async () => {
  mkdirSync(join(pool, 'News/Today'), { recursive: true });
  for (const name of ['Banana.mov', 'apple.mov', 'notes.txt', '.hidden.mov', 'News/Today/clip.mp4']) {
    // Buffer.from keeps each number modulo 256, so the content shows where a part was cut: byte
    // 100 is 100 and byte 900 is 132. A range that starts one byte off would therefore be noticed.
    writeFileSync(join(pool, name), Buffer.from(Array.from({ length: 1000 }, (_, index) => index)));
  }
  writeFileSync(join(pool, 'empty.mp4'), '');
  writeFileSync(outside, 'secret');
  mkdirSync(join(home, 'Outside'));
  // Three links for three cases: to a file outside, to a file inside the pool, and to a folder
  // outside. The listing is expected to leave out all three, the inner one too.
  symlinkSync(outside, join(pool, 'link.mp4'));
  symlinkSync(join(pool, 'apple.mov'), join(pool, 'inner.mov'));
  symlinkSync(join(home, 'Outside'), join(pool, 'Away'));
  operator = await registerAccount(server, 'operator@example.com');
  await postJson(`${url}/pool-path`, { poolPath: pool }, operator.headers);
  const started = (await (await postJson(`${url}/start`, {}, operator.headers)).json()) as MediaServerAnswer;
  // Kept for the whole run; the first test stops and starts sharing again and expects this same
  // key to work afterwards.
  token = started.token;
});
after(async () => {
  await close();
});

/**
 * The caller's headers are spread after the default, so an Authorization entry of its own replaces
 * the key. They are taken out of init first, as otherwise the last spread would drop the default.
 */
const ask = (path: string, { headers, ...init }: RequestInit = {}) =>
  fetch(`${url}/pool/${path}`, { headers: { Authorization: `Bearer ${token}`, ...headers }, ...init });
const list = async () => (await (await ask('list')).json()) as PoolListing;
const stream = (path: string, more = '', init: RequestInit = {}) =>
  ask(`stream?path=${encodeURIComponent(path)}${more}`, init);
/**
 * Gives the status with the error text, which is undefined when the change succeeded: [200,
 * undefined] stands for a successful delete.
 */
const change = async (method: string, path: string, body: object) => {
  const json = { 'Content-Type': 'application/json' };
  const answer = await ask(path, { method, headers: json, body: JSON.stringify(body) });
  return [answer.status, ((await answer.json()) as { error?: string }).error];
};
const staging = join(home, 'torva-media-uploads');
/**
 * A staging folder that doesn't exist yet counts as empty, so the check in upload also holds
 * before anything was staged.
 */
const staged = () => (existsSync(staging) ? readdirSync(staging) : []);

async function upload(names: string[], fields: Record<string, string> = {}, key = token) {
  const form = new FormData();
  for (const [name, value] of Object.entries(fields)) form.append(name, value);
  // The content of a brought file is its own name, which lets a test recognise it on disk.
  for (const name of names) form.append('files', new Blob([name]), name);
  const answer = await ask('upload', { method: 'POST', body: form, headers: { Authorization: `Bearer ${key}` } });
  // Checked on each upload, accepted or refused: by the time the answer is there, no temporary
  // file may be left.
  assert.deepEqual(staged(), []);
  return { status: answer.status, ...((await answer.json()) as PoolUploadResult & { error?: string }) };
}

test('only somebody at this computer shares a folder, and only who has the key reaches it', async () => {
  for (const [method, path] of [
    ['GET', 'status'],
    ['POST', 'start'],
    ['POST', 'rotate-token'],
  ] as const) {
    // The operator's account is valid here, and just the cross-site header makes the request count
    // as coming from elsewhere. An account alone must therefore not be enough.
    const headers = { ...operator.headers, 'Sec-Fetch-Site': 'cross-site' };
    assert.equal((await fetch(`${url}/${path}`, { method, headers })).status, 403, path);
  }
  assert.equal((await postJson(`${url}/pool-path`, { poolPath: ' ' }, operator.headers)).status, 400);
  // The key may come in the query, in its own header or as a bearer token, whose scheme may be in
  // lower case and followed by two spaces. Another scheme is refused, and so is the account's own
  // login, which is no key to the pool.
  const ways: [string, Record<string, string>, number][] = [
    [`?token=${token}`, {}, 200],
    ['', { 'X-Torva-Media-Server-Token': token }, 200],
    ['', { Authorization: `bearer  ${token}` }, 200],
    ['', { Authorization: `Basic ${token}` }, 401],
    ['', operator.headers, 401],
  ];
  for (const [query, headers, status] of ways) {
    assert.equal((await fetch(`${url}/pool/list${query}`, { headers })).status, status, JSON.stringify(headers));
  }
  const refused = await upload(['stranger.mp4'], {}, 'f'.repeat(48));
  assert.deepEqual([refused.status, refused.error], [401, 'Invalid or missing media server token']);
  await postJson(`${url}/stop`, {}, operator.headers);
  // While sharing is stopped, even the right key gets 401, for reading and for bringing files.
  assert.deepEqual([(await ask('list')).status, (await upload(['late.mp4'])).status], [401, 401]);
  await postJson(`${url}/start`, {}, operator.headers);
  assert.equal((await ask('list')).status, 200);
});

test('the listing has what people put there, those on top first', async () => {
  // Sorting ignores case: by character codes "Banana.mov" (66) would come before "apple.mov" (97).
  // The hidden file must be missing, while a text file is listed with the general type "media".
  const { clips, folders } = await list();
  assert.deepEqual(
    clips.map(({ path, name, size, type, virtualFolder }) => [path, name, size, type, virtualFolder]),
    [
      ['apple.mov', 'apple.mov', 1000, 'video', ''],
      ['Banana.mov', 'Banana.mov', 1000, 'video', ''],
      ['empty.mp4', 'empty.mp4', 0, 'video', ''],
      ['notes.txt', 'notes.txt', 1000, 'media', ''],
      ['News/Today/clip.mp4', 'clip.mp4', 1000, 'video', 'News/Today'],
    ],
  );
  assert.deepEqual(folders, ['News', 'News/Today']);
});

test('a file is read whole or in part', async () => {
  // The file has 1000 bytes, so the last one is 999. An end beyond it is cut: 900-5000 gives
  // 900-999, which is 100 bytes. A suffix longer than the file gives the whole. Starting at 1000,
  // ending before the start, or asking for zero bytes gets 416 with an empty body.
  const ranges: [string, number, string | null, number][] = [
    ['bytes=0-', 206, 'bytes 0-999/1000', 1000],
    ['bytes=100-199', 206, 'bytes 100-199/1000', 100],
    ['bytes=900-5000', 206, 'bytes 900-999/1000', 100],
    ['bytes=-100', 206, 'bytes 900-999/1000', 100],
    ['bytes=-5000', 206, 'bytes 0-999/1000', 1000],
    ['items=0-10', 200, null, 1000],
    ['bytes=0-1,5-6', 200, null, 1000],
    ...['bytes=1000-', 'bytes=500-400', 'bytes=-0', 'bytes=-'].map((range): [string, number, string, number] => [
      range,
      416,
      'bytes */1000',
      0,
    ]),
  ];
  const whole = readFileSync(join(pool, 'apple.mov'));
  for (const [Range, status, part, length] of ranges) {
    // The ndi flag without preserveAlpha must still deliver the plain file.
    const answer = await stream('apple.mov', '&ndi=1', { headers: { Range } });
    const bytes = Buffer.from(await answer.arrayBuffer());
    assert.deepEqual([answer.status, answer.headers.get('content-range'), bytes.length], [status, part, length], Range);
    const first = Number(/ (\d+)-/.exec(part ?? '')?.[1] ?? 0);
    assert.ok(bytes.equals(whole.subarray(first, first + length)), Range);
  }
  // HEAD must tell the size of the stored file even when sound is asked for, as no conversion
  // takes place.
  const told = await stream('apple.mov', '&audio=yes', { method: 'HEAD' });
  assert.deepEqual([told.status, told.headers.get('content-length')], [200, '1000']);
  // The long name has 400 characters, more than common file systems take, and the last path treats
  // a file as a folder. The errors these cause on disk have to read as "not found", like an empty
  // file or a folder.
  for (const path of ['empty.mp4', 'News', 'gone.mp4', `${'long'.repeat(99)}.mp4`, 'empty.mp4/in.mp4'])
    assert.equal((await stream(path)).status, 404, path);
});

test('no path leads out of the pool', async () => {
  const ways = ['../outside.mp4', outside, 'News/../../outside.mp4', 'link.mp4', 'Away', 'Away/x.mp4', 'a\0.mp4', ''];
  // The pool's own folder is refused as well, whether written as nothing, as a dot or in full: a
  // path has to name something below it.
  for (const path of [...ways, '.', '..', pool]) {
    assert.equal((await stream(path)).status, 403, path);
    const refused = [403, 'Media path is outside the shared pool'];
    assert.deepEqual(await change('DELETE', 'media', { path }), refused, path);
  }
  // on other systems these lead to a drive; here they are names that nobody has
  for (const path of ['C:\\outside.mp4', 'C:/outside.mp4']) assert.ok((await stream(path)).status >= 403, path);
  // A name that can't be a collection gets 400. A well-formed one that runs through a link out of
  // the pool gets 403, which shows only when the disk is looked at.
  const folders: [string, number, string][] = [
    ['../Outside', 400, 'Collection path is invalid'],
    ['News\\..\\..', 400, 'Collection path is invalid'],
    ['C:\\Clips', 400, 'Collection path is invalid'],
    ['a\0b', 400, 'Collection path is invalid'],
    ['Away', 403, 'Collection path escapes the Media Library'],
    ['Away/In', 403, 'Collection path escapes the Media Library'],
  ];
  for (const [folder, status, error] of folders) {
    assert.deepEqual(await change('POST', 'folders', { folder }), [status, error], folder);
    const refused = await upload(['a.mp4'], { folder });
    // a form can't say NUL
    if (!folder.includes('\0')) assert.deepEqual([refused.status, refused.error], [status, error], folder);
  }
  // Refusals alone prove little, so this makes sure that nothing was created, changed or deleted
  // behind the links.
  assert.deepEqual([readdirSync(join(home, 'Outside')), readFileSync(outside, 'utf8')], [[], 'secret']);
});

test('files that are brought get free names, and the owner knows them and hears of them', async () => {
  // Connected before the first change, so that no event can be missed.
  const page = await connectPage(new URL(url).origin, { token: operator.token });
  const changes: { action: string; paths?: string[]; folder?: string }[] = [];
  page.on('libraryChanged', (change) => changes.push(change));
  const mediaId = `media_${'a'.repeat(64)}`;
  const fields = { folder: ' Été / 2024 ', tags: '["#sea","sea","wind"]', mediaId: mediaId.toUpperCase() };
  // Equal names get a number: the second becomes "Tor 青-2.mov". The third loses its folders and
  // leading dots, and its question mark becomes an underscore, which leaves "x_.mov". The id was
  // sent in capitals and must come back in lower case.
  const { status, folder, tags, items } = await upload(['Tor 青.mov', 'Tor 青.mov', '../../..x?.mov'], fields);
  assert.deepEqual([status, folder, tags], [201, 'Été / 2024', ['sea', 'wind']]);
  // The part before the name, "Été/2024/", is 9 characters long, which is what the slice below
  // cuts off.
  const paths = ['Été/2024/Tor 青.mov', 'Été/2024/Tor 青-2.mov', 'Été/2024/x_.mov'];
  assert.deepEqual(
    items,
    paths.map((path) => ({ path, name: path.slice(9), mediaId, registered: true })),
  );
  assert.equal(readFileSync(join(pool, paths[0]!), 'utf8'), 'Tor 青.mov');
  const listed = (await list()).clips.filter((clip) => clip.mediaId === mediaId);
  assert.deepEqual(listed.map(({ path }) => path).sort(), paths.toSorted());

  const catalog = await fetch(`${url}/catalog?q=%23wind`, { headers: operator.headers });
  const { total, items: found } = (await catalog.json()) as MediaCatalogPage;
  assert.deepEqual([total, found.every(({ media_id }) => media_id === mediaId)], [3, true]);

  const library = container.resolve('tricasterConnectionService');
  const known = async () => (await library.listMediaLibraryItems(operator.id)).map(({ path }) => path);
  assert.deepEqual((await known()).sort(), paths.map((path) => join(pool, path)).sort());
  // This delete names the file by filename, the other field that the route accepts.
  assert.deepEqual(await change('DELETE', 'media', { filename: paths[0] }), [200, undefined]);
  assert.deepEqual([existsSync(join(pool, paths[0]!)), (await known()).length], [false, 2]);
  // A deleted file is gone, a folder isn't deletable here, and neither is a link, even one whose
  // target lies in the pool. A folder name of just a slash comes down to nothing.
  const refused: [string, object, number, string][] = [
    ['media', { path: paths[0] }, 404, 'Media file not found'],
    ['media', { path: 'News' }, 400, 'Selected media path is not a deletable file'],
    ['media', { path: 'inner.mov' }, 400, 'Selected media path is not a deletable file'],
    ['folders', { folder: ' / ' }, 400, 'Collection path is required'],
  ];
  for (const [path, body, status, error] of refused) {
    assert.deepEqual(await change(path === 'media' ? 'DELETE' : 'POST', path, body), [status, error]);
  }
  assert.equal((await upload([])).error, 'At least one media file is required');
  assert.deepEqual(await change('POST', 'folders', { folder: ' Promo / 2024 ' }), [201, undefined]);
  // Events travel apart from the HTTP answers and may arrive later. The listener that collects
  // them was added first, so the list has grown by the time this one wakes the loop.
  while (changes.length < 3) await new Promise((heard) => page.once('libraryChanged', heard));
  // Exactly three events, in the order of the requests: the refused attempts must not have
  // announced anything.
  assert.deepEqual(
    changes.map(({ action, paths, folder }) => [action, paths ?? folder]),
    [
      ['upload', paths],
      ['delete', [paths[0]]],
      ['folderCreated', 'Promo/2024'],
    ],
  );
  page.close();
});

test('rows play from the pool also after its folder has moved, as with everything on another computer', async () => {
  const moved = join(home, 'Elsewhere/Pool');
  const { id } = container.resolve('mediaServerHostService').getPoolConnection()!;
  // The row holds the full path in the old folder and is saved before the move, so the path it has
  // when loaded again must have been adapted.
  const row = { id: 1, template: '__tricaster__', connectionId: id, tricasterPath: join(pool, 'apple.mov') };
  const rundowns = container.resolve('projectService');
  rundowns.savePlaylist(operator.id, 'Harvest', [row]);
  // The parent has to exist, as renaming doesn't create it.
  mkdirSync(join(home, 'Elsewhere'));
  renameSync(pool, moved);
  await postJson(`${url}/pool-path`, { poolPath: moved }, operator.headers);
  assert.equal(rundowns.loadPlaylist(operator.id, 'Harvest')[0]!.tricasterPath, join(moved, 'apple.mov'));
});
