/*
 * Runs several desktop servers against each other over HTTP: one shares a folder as a media pool,
 * and others list it, play from it and upload to it. That server, its owner account and its token
 * are made once and kept in module variables, so the tests build on one another in order. Some of
 * them rotate the token, or kill the server and start it again on the same folder, and have to
 * leave a working pair behind for the next test. Clips that stay in the shared folder carry over
 * too.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, watch, writeFileSync } from 'node:fs';
import { request } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { setTimeout } from 'node:timers/promises';
import type { MediaListingAnswer } from '../../app/shared/media.ts';
import type { RundownCopies, RundownCopiesRequest } from '../../app/shared/mediaCopies.ts';
import type { MediaUploadAnswer, PublishAnswer } from '../../app/shared/mediaLibrary.ts';
import type { MediaServerAnswer, PoolListing } from '../../app/shared/mediaServer.ts';
import { postJson, registerAccount, type TestAccount } from '../support/accounts.ts';
import { makeClip, watchClip } from '../support/clipOnAir.ts';
import { NO_COMPUTERS, plugInComputer } from '../support/otherComputer.ts';
import { startTestServer, type TestServer } from '../support/startTestServer.ts';
import { freePort, startDesktop } from '../support/wholeDesktop.ts';

// Two desktops on addresses of their own: the gallery shares a folder, the studio works with it.
const home = mkdtempSync(join(tmpdir(), 'torva-home-'));
const shared = join(home, 'Shared');
const temporary = join(home, 'tmp');
/**
 * The temporary folder lies inside the test home, so that the tests can look into the staging
 * folder the server keeps there for uploads.
 */
const env = { HOST: '127.0.0.2', TMPDIR: temporary };
let gallery: TestServer;
let owner: TestAccount;
/**
 * The pool helper reads this at each call, so after a rotation it is enough to assign the new
 * token here.
 */
let token: string;

before(async () => {
  for (const folder of [shared, temporary]) mkdirSync(folder);
  gallery = await startTestServer({ desktop: true, env });
  owner = await registerAccount(gallery.url, 'gallery@example.com');
  await share('pool-path', { poolPath: shared });
  // Without the parentheses the opening brace would start a block instead of a destructuring
  // assignment.
  ({ token } = await share('start'));
});
after(async () => {
  // When the setup fails early there is no server to stop, and the folder still has to be removed.
  await gallery?.stop();
  rmSync(home, { recursive: true, force: true, maxRetries: 5 });
});

const share = async (what: string, body = {}) =>
  (await postJson(`${gallery.url}/api/media-server/${what}`, body, owner.headers)).json() as Promise<MediaServerAnswer>;
/**
 * Worked out at each call, because a restart puts another server object into the gallery variable.
 */
const galleryUrl = () => gallery.url.replace('127.0.0.1', env.HOST);
/**
 * The spread comes last, so headers in init replace the default ones as a whole. A caller that
 * sets a Content-Type therefore has to pass the Authorization header as well.
 */
const pool = (path: string, init: RequestInit = {}) =>
  fetch(`${galleryUrl()}/api/media-server/pool/${path}`, { headers: { Authorization: `Bearer ${token}` }, ...init });
const listed = async () => ((await (await pool('list')).json()) as PoolListing).clips;

/**
 * The uploaded file contains its own name as text, which lets a later read tell where its bytes
 * came from. No Content-Type is set for the form, since fetch adds it together with the boundary.
 * The answer is cloned for the failure message because a body can be read only once, and the JSON
 * is still to come.
 */
async function bring(source: string, name: string, headers = {}): Promise<MediaUploadAnswer> {
  const form = new FormData();
  form.append('folder', 'Brought');
  form.append('files', new Blob([name]), name);
  const answer = await fetch(`${source}/media-library/upload`, { method: 'POST', body: form, headers });
  assert.equal(answer.status, 201, await answer.clone().text());
  return (await answer.json()) as MediaUploadAnswer;
}

test('a desktop plays a clip from another one’s pool, also once that is gone, and brings and publishes its own there', async (t) => {
  const [studioHome, clips, registry] = ['studio', 'Clips', 'ndi'].map((name) => join(home, name)) as [
    string,
    string,
    string,
  ];
  for (const folder of [studioHome, clips, registry]) mkdirSync(folder);
  // The accent, the blank and the Chinese character have to survive the listing, the play command
  // and the copying unchanged.
  makeClip(join(shared, 'Été 青.mp4'));
  const PORT = await freePort();
  const studio = startDesktop(studioHome, { PORT, HOST: '127.0.0.3', TORVA_NDI_LOOPBACK_DIR: registry });
  t.after(() => studio.stop());
  await studio.says(/Native output streams started/);
  const sources = `http://127.0.0.1:${PORT}/api/tricaster-connections`;
  // Gives back the id of the new connection, which later stands in the addresses of the source and
  // in the play command.
  const add = async (name: string, url: string, sourceType: string) => {
    const answer = await postJson(sources, { name, url, sourceType, auth: token });
    return ((await answer.json()) as { connection: { id: number } }).connection.id;
  };
  const there = await add('Gallery', galleryUrl(), 'media_server');
  const { clips: found } = (await (await fetch(`${sources}/${there}/media`)).json()) as MediaListingAnswer;
  assert.deepEqual(
    found.map(({ path }) => path),
    ['Été 青.mp4'],
  );
  const ndiVideo = { action: 'play', connectionId: there, path: 'Été 青.mp4', mediaType: 'video', name: 'Été 青' };
  const update = { itemId: '7', template: '__tricaster__', renderTarget: 1, ndiVideo };
  // Kept as a function because the same command is sent twice: while the gallery runs and after it
  // was killed.
  const play = () => postJson(`http://127.0.0.1:${PORT}/api/update`, update);
  await watchClip(studioHome, registry, play);

  assert.equal((await bring(`${sources}/${there}`, 'tour.mp4')).items[0]!.path, 'Brought/tour.mp4');
  // The inner call adds the local folder first, so this upload lands in the studio's own clips,
  // and only the publishing below takes it to the gallery.
  const [own] = (await bring(`${sources}/${await add('Clips', clips, 'local_folder')}`, 'regatta.mp4')).items;
  const wish = { mediaIds: [own!.mediaId], targetConnectionIds: [there] };
  const { published } = (await (
    await postJson(`${sources}/media-library/publish-playlist`, wish)
  ).json()) as PublishAnswer;
  assert.equal(published[0]?.path, 'Brought/regatta.mp4');
  assert.equal(readFileSync(join(shared, 'Brought/regatta.mp4'), 'utf8'), 'regatta.mp4');

  // The copies have to be complete before the token is rotated and the gallery killed, since both
  // cut the studio off from the source.
  await fetchRundown(sources, { connectionId: there, path: 'Été 青.mp4' });
  await share('rotate-token');
  assert.equal((await fetch(`${sources}/${there}/media?force=1`)).status, 502);
  // Only the variable of the tests gets the new token. The studio's connection was added with the
  // old one, so the second showing can't come from the pool.
  ({ token } = await share('start'));

  await gallery.kill();
  await watchClip(studioHome, registry, play);
  // Starting on the same folder lets the next tests go on with the account, the pool path and the
  // token they already have.
  gallery = await startTestServer({ desktop: true, env, folder: gallery.folder });
});

/** Copies the media of a rundown to a desktop, which from then on doesn't ask their source any more. */
async function fetchRundown(sources: string, ...items: RundownCopiesRequest['items']): Promise<void> {
  await postJson(`${sources}/media-cache/sync`, { items });
  const told = async () => (await (await fetch(`${sources}/media-cache/sync`)).json()) as RundownCopies;
  let copies = await told();
  // Any state other than these two ends the waiting, so a failed copy shows up in the assertion
  // with its error instead of looping for ever.
  for (; copies.state === 'queued' || copies.state === 'downloading'; copies = await told()) await setTimeout(50);
  assert.equal(copies.state, 'complete', copies.error);
  const body = JSON.stringify({ limitGiB: 8, vpnMode: true });
  await fetch(`${sources}/record-cache`, { method: 'PUT', headers: { 'Content-Type': 'application/json' }, body });
}

// The two names differ only in the leading blank, and each file says in its text which one it is.
// A path trimmed on the way would stream or delete the wrong one.
test('a clip with a blank before its name is not taken for its neighbour', async () => {
  for (const name of ['bay.mp4', ' bay.mp4']) writeFileSync(join(shared, name), `this is "${name}"`);
  const { path } = (await listed()).find(({ name }) => name === ' bay.mp4')!;
  assert.equal(await (await pool(`stream?path=${encodeURIComponent(path)}`)).text(), 'this is " bay.mp4"');
  const headers = { Authorization: `Bearer ${token}`, 'Content-Type': 'application/json' };
  await pool('media', { method: 'DELETE', headers, body: JSON.stringify({ path }) });
  assert.deepEqual(
    readdirSync(shared).filter((name) => name.includes('bay')),
    ['bay.mp4'],
  );
});

test('a pool that is larger than its listing says so, and an upload counts there', async (t) => {
  writeFileSync(join(shared, '0 notes.txt'), 'no media');
  // Numbers 0 to 1200 make 1201 clips, one more than the 1200 entries the pool's listing is
  // expected to hold, even without those left by earlier tests.
  for (let number = 0; number < 1201; number += 1) writeFileSync(join(shared, `${number}.mp4`), 'clip');
  const desk = await startTestServer({ desktop: true, env: { HOST: '127.0.0.3' } });
  t.after(async () => {
    await desk.stop();
    rmSync(join(shared, '0 notes.txt'));
    // The clips must go, because the next test looks for its upload in the listing and would take
    // one that was cut off for one that is absent.
    for (let number = 0; number < 1201; number += 1) rmSync(join(shared, `${number}.mp4`));
  });
  const { headers } = await registerAccount(desk.url, 'studio@example.com');
  const sources = `${desk.url}/api/tricaster-connections`;
  const source = { name: 'Gallery', url: galleryUrl(), sourceType: 'media_server', auth: token };
  const added = (await (await postJson(sources, source, headers)).json()) as { connection: { id: number } };
  assert.equal((await listed()).length, 1200);
  const address = `${sources}/${added.connection.id}/media`;
  const { clips, hasAllFiles } = (await (await fetch(address, { headers })).json()) as MediaListingAnswer;
  assert.deepEqual([clips.length, hasAllFiles], [1199, false], 'files that it leaves out are not gone');
  const { items } = await bring(`${sources}/${added.connection.id}`, 'beyond.mp4', headers);
  // The answer to the upload names the new path although the listing has no room for it, so
  // success can't be judged by listing again.
  assert.deepEqual(
    [items[0]!.path, (await listed()).some(({ name }) => name === 'beyond.mp4')],
    ['Brought/beyond.mp4', false],
  );
});

const MANY_BYTES = 200_000_000;

/** Sends a large file, or the given part of it, and leaves the connection open. */
function bringPart(part: number): void {
  const head = 'Content-Disposition: form-data; name="files"; filename="large.mp4"\r\n\r\n';
  const headers = { Authorization: `Bearer ${token}`, 'Content-Type': 'multipart/form-data; boundary=x' };
  // A plain request can be left open after a write, which is what the interrupted upload needs.
  const sending = request(`${galleryUrl()}/api/media-server/pool/upload`, { method: 'POST', headers });
  sending.on('error', () => {}); // the other desktop is killed
  sending.write(`--x\r\n${head}`);
  sending.write(Buffer.alloc(MANY_BYTES * part));
  // Half a file, 100,000,000 bytes, gets no closing boundary and stays unfinished. Only the whole
  // file is ended properly, so that the server goes on to store it.
  if (part === 1) sending.end('\r\n--x--\r\n');
}

test('of an upload that a power cut ends no half file is listed', async () => {
  const staging = join(temporary, 'torva-media-uploads');
  // Each entry pairs the share of the file to send with the sign to kill at: first when something
  // appears in the staging folder, then when a temporary or final name appears in the pool itself.
  const moments: [number, () => boolean][] = [
    [0.5, () => readdirSync(staging).length > 0],
    [1, () => readdirSync(shared).some((name) => /^(\.torva-|large)/.test(name))],
  ];
  for (const [part, hasBegun] of moments) {
    bringPart(part);
    while (!hasBegun()) await setTimeout(1);
    await gallery.kill();
    gallery = await startTestServer({ desktop: true, env, folder: gallery.folder });
    // Absent is fine and falls back to the expected size; a listed file must have all 200,000,000
    // bytes.
    const large = (await listed()).find(({ name }) => name.startsWith('large'));
    // the last moment may have been enough
    assert.equal(large?.size ?? MANY_BYTES, MANY_BYTES);
  }
});

test('another computer reaches the pool with its key, and sets nothing here with an account', async (t) => {
  const computer = await plugInComputer(env);
  if (!computer) return t.skip(NO_COMPUTERS);
  t.after(computer.unplug);
  const { desk } = computer;
  const { headers } = await registerAccount(desk.url, 'desk@example.com');
  // These calls go to the desk's own address, where the account may change the settings. The same
  // headers are refused below when they come through the other computer.
  const setUp = async (what: string) =>
    (await postJson(`${desk.url}/api/media-server/${what}`, {}, headers)).json() as Promise<MediaServerAnswer>;
  // The first token is kept so that it can be tried after the rotation has replaced it.
  const old = (await setUp('start')).token;
  await setUp('rotate-token');
  const { token: key } = await setUp('start');
  const root = `${computer.url}/api/media-server`;

  assert.equal((await computer.ask(`${root}/status`)).status, 401);
  assert.equal((await computer.ask(`${root}/status`, { headers })).status, 403);
  for (const what of ['start', 'stop', 'pool-path', 'rotate-token']) {
    assert.equal((await computer.ask(`${root}/${what}`, { method: 'POST', headers })).status, 403, what);
  }
  for (const [given, status] of [
    ['', 401],
    [old, 401],
    [key, 200],
  ] as const) {
    assert.equal((await computer.ask(`${root}/pool/list?token=${given}`)).status, status, given);
  }

  const written: (string | null)[] = [];
  // Records whatever is written to the staging folder, to show that a refused upload is turned
  // away before its body reaches the disk.
  const watcher = watch(join(temporary, 'torva-media-uploads'), (_event, name) => written.push(name));
  const head = 'Content-Disposition: form-data; name="files"; filename="a.mp4"\r\n\r\n';
  const form = { 'Content-Type': 'multipart/form-data; boundary=x' };
  const body = `--x\r\n${head}${'x'.repeat(100_000)}\r\n--x--\r\n`;
  const upload = (given: string) =>
    computer.ask(`${root}/pool/upload?token=${given}`, { method: 'POST', headers: form, body });
  assert.deepEqual([(await upload(old)).status, (await upload('')).status, written], [401, 401, []]);
  assert.equal((await upload(key)).status, 201);
  // Events come with a delay. Waiting for one also proves that the watcher works, without which
  // the empty list above would mean nothing.
  while (written.length === 0) await setTimeout(5);
  watcher.close();
});
