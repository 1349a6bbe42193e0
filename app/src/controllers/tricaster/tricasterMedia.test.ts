import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { postJson, registerAccount, type TestAccount } from '../../../../tests/support/accounts.ts';
import { startTricaster, type TricasterStandIn } from '../../../../tests/support/devices/tricaster.ts';
import { openServerHere } from '../../../../tests/support/openServerHere.ts';
import type { MediaListingAnswer } from '../../../shared/media.ts';
import type { MediaUploadAnswer, PublishAnswer } from '../../../shared/mediaLibrary.ts';

const { home, container, url, close } = await openServerHere();
const shares = join(home, 'shares');
process.env.TORVA_TRICASTER_SHARES = shares;

const disk = join(shares, '127.0.0.2');
let device: TricasterStandIn;
let operator: TestAccount;
let source: string;

before(async () => {
  for (const folder of ['Media/Clips', 'Sessions/Harbour', 'Users/Public']) {
    mkdirSync(join(disk, folder), { recursive: true });
  }
  writeFileSync(join(disk, 'Media/Clips/regatta.mov'), '0123456789');
  writeFileSync(join(disk, 'Users/Public/horn.wav'), 'horn');
  // Lies beside the shares and in none of them. Several tests try to reach it by a path that
  // climbs out of a share.
  writeFileSync(join(disk, 'secret.mov'), 'secret');
  // This has to be a real picture, because the thumbnail test gets a JPEG made from it. The tests
  // therefore need ffmpeg on the path.
  const still = ['-f', 'lavfi', '-i', 'testsrc2=size=320x180', '-frames:v', '1'];
  execFileSync('ffmpeg', ['-loglevel', 'error', ...still, join(disk, 'Sessions/Harbour/Talk.png')]);
  device = await startTricaster();
  operator = await registerAccount(url, 'operator@example.com');
  const connections = container.resolve('tricasterConnectionService');
  const { id } = connections.addConnection(operator.id, null, 'Desk', device.url, { sourceType: 'tricaster' });
  source = `${url}/api/tricaster-connections/${id}`;
});
after(async () => {
  device.close();
  await close();
});

/**
 * Options are spread after the headers, so a caller that passes headers of its own replaces the
 * sign-in and has to repeat it.
 */
const get = (address: string, init: RequestInit = {}) =>
  fetch(source + address, { headers: operator.headers, ...init });
const list = async (query = '') =>
  (await (await get(`/media${query}`)).json()) as MediaListingAnswer & { error?: string };
const stream = (path: string) => get(`/stream?path=${encodeURIComponent(path)}`);

test('a TriCaster lists the files that are there, and what its players hold', async () => {
  const { clips } = await list('?includeDurations=1');
  // These files hold plain text, so 72.5 and 3.5 can't have been read from them and come from the
  // device. The sizes are those on disk: 10 for the ten digits, 4 for "horn". The file outside the
  // shares doesn't appear.
  assert.deepEqual(
    clips.map(({ path, size, duration, virtualFolder }) => [path, size, duration, virtualFolder]),
    [
      ['D:\\Media\\Clips\\regatta.mov', 10, 72.5, 'Media/Clips'],
      ['D:\\Sessions\\Harbour\\Talk.png', clips[1]!.size, null, 'Sessions/Harbour'],
      ['D:\\Users\\Public\\horn.wav', 4, 3.5, undefined],
    ],
  );
  // With this source the answer holds what the players have loaded, not the files on the disk.
  const playlists = await list('?source=DDR_Playlist');
  assert.deepEqual(
    playlists.clips.map(({ name, ddr, current }) => [name, ddr, current]),
    [['Regatta', 'ddr1', true]],
  );
});

test('its files are read through its shares, however they are written, and no others', async () => {
  // Letter case, the kind of slash and doubled slashes make no difference. The host in a share
  // path doesn't either: tc is read from the folder of the connection's own address.
  for (const path of [
    'D:\\Media\\Clips\\regatta.mov',
    'd:/media//Clips/regatta.mov',
    '\\\\tc\\Media\\Clips\\regatta.mov',
  ]) {
    assert.equal(await (await stream(path)).text(), '0123456789', path);
  }
  // Followed literally, the first two would climb out of a share to the existing secret.mov, and
  // the third names it by its real place on this computer. They get the same 404 as a file that
  // isn't there.
  const outside = [
    'D:\\Media\\..\\secret.mov',
    '\\\\tc\\..\\127.0.0.2\\secret.mov',
    join(disk, 'secret.mov'),
    'C:\\secret.mov',
  ];
  for (const path of outside) assert.equal((await stream(path)).status, 404, path);
});

test('pictures come from the device, a composition’s from its session', async () => {
  const type = async (answer: Response) => [answer.status, answer.headers.get('content-type')];
  const clip = encodeURIComponent('D:\\Media\\Clips\\regatta.mov');
  assert.deepEqual(await type(await get(`/icon?path=${clip}`)), [200, 'image/png']);
  const pip = (path: string) => get(`/pip-state-thumbnail?output=v2&preset=3&path=${encodeURIComponent(path)}`);
  // The content type shows where the picture came from: JPEG from the composition's file in the
  // session, PNG from the device when that file is gone.
  assert.deepEqual(await type(await pip('D:\\Sessions\\Harbour\\Talk.png')), [200, 'image/jpeg']);
  assert.deepEqual(await type(await pip('D:\\Sessions\\Harbour\\Gone.png')), [200, 'image/png']);
});

test('files are put into its pool, moved and deleted there', async () => {
  const form = new FormData();
  form.append('folder', 'News\\2024');
  // Windows allows no question mark in a file name, so it becomes an underscore. The backslash in
  // the folder above does separate two levels.
  form.append('files', new Blob(['clip']), 'a?b.mp4');
  const uploaded = await get('/media-library/upload', { method: 'POST', body: form });
  const { items } = (await uploaded.json()) as MediaUploadAnswer;
  const pool = 'D:\\Media\\Torva Media Pool';
  assert.deepEqual([uploaded.status, items[0]?.path], [201, `${pool}\\News\\2024\\a_b.mp4`]);
  assert.equal(readFileSync(join(disk, 'Media/Torva Media Pool/News/2024/a_b.mp4'), 'utf8'), 'clip');

  // Its headers replace the default ones, so the sign-in is included again beside the content
  // type.
  const change = (method: string, body: object) =>
    get('/media-library', {
      method,
      body: JSON.stringify(body),
      headers: { ...operator.headers, 'Content-Type': 'application/json' },
    });
  // The virtual folder is a real one below the pool, so the file's path changes with it.
  const moved = await change('PATCH', { path: items[0]!.path, virtualFolder: 'Old' });
  const { item } = (await moved.json()) as { item: { path: string } };
  assert.equal(item.path, `${pool}\\Old\\a_b.mp4`);
  const { clips } = await list();
  assert.equal(clips.find(({ path }) => path === item.path)?.virtualFolder, 'Old');
  assert.equal((await change('DELETE', { path: item.path })).status, 200);
  // Deleting takes the file only; the emptied folder stays.
  assert.deepEqual(readdirSync(join(disk, 'Media/Torva Media Pool/Old')), []);
  assert.equal((await change('DELETE', { path: 'D:\\Media\\..\\secret.mov' })).status, 502);
  // The status alone wouldn't prove that the file outside the shares was spared.
  assert.ok(existsSync(join(disk, 'secret.mov')));
});

test('what another desktop has put into its pool is not put there again', async () => {
  const clips = join(home, 'Clips');
  const pool = join(disk, 'Media/Torva Media Pool');
  mkdirSync(clips);
  // Writes the same name and content to both places. The library isn't told about the file in the
  // pool, just as if another computer had put it there.
  for (const folder of [clips, pool]) writeFileSync(join(folder, 'tour.mp4'), 'tour');
  const connections = container.resolve('tricasterConnectionService');
  const { id } = connections.addConnection(operator.id, null, 'Clips', clips, { sourceType: 'local_folder' });
  // Publishing goes by mediaId, so the clip has to be in the library first.
  const known = connections.upsertMediaLibraryItem(operator.id, null, id, join(clips, 'tour.mp4'), { size: 4 });
  const body = { mediaIds: [known.mediaId], targetConnectionIds: [Number(source.split('/').at(-1))] };
  // The two dots drop the connection's id when the address is resolved, which leads to the route
  // for all connections.
  const answer = await postJson(`${source}/../media-library/publish-playlist`, body, operator.headers);
  const { published } = (await answer.json()) as PublishAnswer;
  assert.equal(published[0]?.path, 'D:\\Media\\Torva Media Pool\\tour.mp4');
  // A second copy would have had to take this name.
  assert.ok(!existsSync(join(pool, 'tour-2.mp4')));
});

test('an account from elsewhere opens the shares of TriCasters chosen at this computer, and of no other machine', async () => {
  // whoever comes that way is no operator of this computer either
  const elsewhere = { ...operator.headers, 'Sec-Fetch-Site': 'cross-site', 'Content-Type': 'application/json' };
  const root = source.slice(0, source.lastIndexOf('/'));
  const enter = async (url: string, method = 'POST', address = root) => {
    // The body claims that the address was chosen here. The refusals below show that such a claim
    // from elsewhere isn't believed.
    const body = JSON.stringify({ name: `${method} ${url}`, url, sourceType: 'tricaster', chosenElsewhere: false });
    const { connection } = (await (await fetch(address, { method, body, headers: elsewhere })).json()) as {
      connection: { id: number };
    };
    return `${root}/${connection.id}`;
  };
  const read = async (own: string) => {
    const path = encodeURIComponent('D:\\Media\\Clips\\regatta.mov');
    return (await fetch(`${own}/stream?path=${path}`, { headers: elsewhere })).status;
  };
  // This machine has the same folders and file name as the TriCaster, so the path that is asked
  // for exists there too and a 404 can't come from a missing file.
  const nas = join(shares, 'nas/Media/Clips');
  mkdirSync(nas, { recursive: true });
  writeFileSync(join(nas, 'regatta.mov'), 'private');

  const own = await enter(device.url);
  assert.equal(await read(own), 200);
  // The second case first had the TriCaster's address and could read its files; changing the
  // address to nas must not carry that permission along.
  for (const other of [await enter('http://nas'), await enter('http://nas', 'PUT', own)]) {
    assert.equal(await read(other), 404);
    const path = 'D:\\Media\\Clips\\regatta.mov';
    // Listing, deleting and making a folder are tried as well, since each would touch the shares
    // in its own way.
    const asked = [
      fetch(`${other}/media`, { headers: elsewhere }),
      fetch(`${other}/media-library`, { method: 'DELETE', headers: elsewhere, body: JSON.stringify({ path }) }),
      postJson(`${other}/media-library/collections`, { folder: 'News' }, elsewhere),
    ];
    assert.deepEqual(
      (await Promise.all(asked)).map(({ status }) => status),
      [403, 502, 403],
    );
  }
  // No pool or News folder was made, and the file is still there.
  assert.deepEqual(readdirSync(join(shares, 'nas/Media')), ['Clips']);
  assert.deepEqual(readdirSync(nas), ['regatta.mov']);
});

test('of its other shares strangers get what a TriCaster tells of, and only what it lists is deleted', async () => {
  const extra = ['Extra/told.mov', 'Extra/new.mov', 'Extra/other.mov'];
  // For the deletions below, own.wav lies in a share but is missing from what the device lists,
  // and plan.docx is no media file.
  for (const file of [...extra, 'Users/Public/own.wav', 'Media/plan.docx']) {
    mkdirSync(join(disk, file, '..'), { recursive: true });
    writeFileSync(join(disk, file), 'file');
  }
  // Replaces the device's file list by exactly these names in the Extra share, whatever the disk
  // holds.
  const tellOf = (...names: string[]) => {
    const files = names.map((name) => `<file path="\\\\tc\\Extra\\${name}" />`).join('');
    device.instead.set('filebrowser', (_request, response) => response.end(`<filebrowser>${files}</filebrowser>`));
  };
  const connections = container.resolve('tricasterConnectionService');
  const settings = { sourceType: 'tricaster', chosenElsewhere: true };
  // A second connection to the same device, marked as chosen elsewhere. Reading goes through it,
  // while listing and deleting use the first.
  const { id } = connections.addConnection(operator.id, null, 'From elsewhere', device.url, settings);
  const read = async (name: string) => {
    const path = encodeURIComponent(`\\\\tc\\Extra\\${name}`);
    return (await fetch(`${source}/../${id}/stream?path=${path}`, { headers: operator.headers })).status;
  };
  const remove = async (path: string) => {
    const headers = { ...operator.headers, 'Content-Type': 'application/json' };
    return (await get('/media-library', { method: 'DELETE', headers, body: JSON.stringify({ path }) })).status;
  };
  tellOf('told.mov');
  // Both files are on the disk; new.mov is withheld because the device hasn't told of it yet.
  assert.deepEqual([await read('told.mov'), await read('new.mov')], [200, 404]);
  tellOf('told.mov', 'new.mov');
  assert.ok((await list()).clips.some(({ path }) => path === '\\\\tc\\Extra\\new.mov'));
  // The file opens now that the device has told of it. Its neighbour in the same share is still
  // withheld.
  assert.deepEqual([await read('new.mov'), await read('other.mov')], [200, 404]);
  // Even the connection chosen here can't delete a file that the device doesn't list. A file of
  // the wrong kind gets 400 instead of 502.
  assert.equal(await remove('\\\\tc\\Extra\\other.mov'), 502);
  assert.equal(await remove('D:\\Users\\Public\\own.wav'), 502);
  assert.equal(await remove('D:\\Media\\plan.docx'), 400);
  assert.equal(await remove('\\\\tc\\Extra\\told.mov'), 200);
  // The device serves the following tests too, which need its usual list back.
  device.instead.delete('filebrowser');
});

test('a clip of a TriCaster chosen at this computer opens without a word from the device', async () => {
  mkdirSync(join(disk, 'Replays'));
  writeFileSync(join(disk, 'Replays/goal.mov'), 'goal');
  // The device now breaks off requests for its root document. For a connection chosen here, the
  // clip has to open without that document.
  device.instead.set('/', (_request, response) => response.destroy());
  assert.equal((await stream('\\\\tc\\Replays\\goal.mov')).status, 200);
  device.instead.delete('/');
});

test('without its shares nothing is shown that may be gone, and nothing is brought in', async () => {
  const whole = await list();
  rmSync(join(disk, 'Sessions'), { recursive: true });
  // The link points to itself, so reading it gives an error other than "not found", and the folder
  // can't pass for one that is simply absent.
  symlinkSync('Sessions', join(disk, 'Sessions')); // whoever looks into it fails
  const part = await list();
  // Only Talk.png drops out of the list, and hasAllFiles turns false, so a page can tell that
  // files may be missing from it.
  assert.deepEqual([whole.hasAllFiles, part.hasAllFiles, part.clips.length], [true, false, whole.clips.length - 1]);
  rmSync(disk, { recursive: true });
  // With the whole disk gone the answer is an error; an empty list would look as if all the files
  // had been deleted.
  const { error } = await list();
  assert.match(error!, /could not be scanned/);
  const made = await postJson(`${source}/media-library/collections`, { folder: 'News' }, operator.headers);
  // The missing disk folder must not be created on the way, or files would land in a local folder
  // that is no share.
  assert.deepEqual([made.status, existsSync(disk)], [502, false]);
});
