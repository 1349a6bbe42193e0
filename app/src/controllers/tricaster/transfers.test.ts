/*
 * Copies media between folders on this computer and a pool that a peer serves over HTTP, then
 * checks the files, the answers and the library. The peer's instead map breaks a copy at a chosen
 * moment and is cleared before each test. The tests build on each other: files that one leaves in
 * the folders are used by later ones.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, before, beforeEach, test } from 'node:test';
import { setTimeout } from 'node:timers/promises';
import { postJson, registerAccount, type TestAccount } from '../../../../tests/support/accounts.ts';
import type { PoolFront } from '../../../../tests/support/devices/poolFront.ts';
import { openServerHere } from '../../../../tests/support/openServerHere.ts';
import { PATIENCE_MS } from '../../../../tests/support/patience.ts';
import { sharePool } from '../../../../tests/support/sharePool.ts';
import type { TransferAnswer } from '../../../shared/mediaLibrary.ts';

const { home, container, url, close } = await openServerHere();
const leftByKilled = join(home, 'torva-record-transfer-99999999-a');
mkdirSync(leftByKilled);

const [clips, archive, pool] = ['Clips', 'Archive', 'Pool'].map((name) => join(home, name)) as [string, string, string];
/**
 * The prefix media_ followed by 64 characters is accepted as an identity, whereas media_x is
 * refused further down.
 */
const mediaId = `media_${'a'.repeat(64)}`;
/**
 * Seven characters repeated 300,000 times make a file of 2,100,000 bytes.
 */
const content = 'regatta'.repeat(300_000);
const ids: Record<string, number> = {};
let peer: PoolFront;
let operator: TestAccount;
let sources: string;

before(async () => {
  for (const folder of [clips, archive, pool]) mkdirSync(folder);
  writeFileSync(join(clips, 'a.mp4'), content);
  sources = `${url}/api/tricaster-connections`;
  operator = await registerAccount(url, 'operator@example.com');
  peer = await sharePool(container, url, pool);
  const connections = container.resolve('tricasterConnectionService');
  const add = (name: string, address: string, settings: object) => {
    ids[name] = connections.addConnection(operator.id, null, name, address, settings).id;
  };
  add('clips', clips, { sourceType: 'local_folder' });
  add('archive', archive, { sourceType: 'local_folder' });
  add('pool', peer.url, { sourceType: 'media_server', auth: peer.token });
  add('atem', '127.0.0.3', { sourceType: 'blackmagic_atem' });
  add('tricaster', 'http://127.0.0.2:1', { sourceType: 'tricaster' });
});
beforeEach(() => peer.instead.clear());
after(async () => {
  peer.close();
  await close();
});

test('what a killed transfer left is gone after the next start', { timeout: PATIENCE_MS }, async () => {
  // Nothing here can await the removal, so the test looks every 10 ms; if the folder stays, the
  // timeout fails it.
  while (existsSync(leftByKilled)) await setTimeout(10);
});

/**
 * The extra fields are spread last and can replace any other, as destinationId 999 does below.
 * After each transfer, whether it succeeded or not, no temporary folder may be left in the home
 * folder.
 */
async function transfer(from: string, to: string, path: string, more: object = {}) {
  const wish = { destinationId: ids[to], path, mediaId, name: 'Regatta', ...more };
  const answer = await postJson(`${sources}/${ids[from]}/media-library/transfer`, wish, operator.headers);
  assert.deepEqual(
    readdirSync(home).filter((name) => name.startsWith('torva-record-transfer-')),
    [],
  );
  return { status: answer.status, ...((await answer.json()) as Partial<TransferAnswer> & { error?: string }) };
}

test('a file goes from source to source, and never twice', async () => {
  // The copy is named after the wish and not after a.mp4: Regatta, with the extension of the
  // source.
  const there = await transfer('clips', 'pool', join(clips, 'a.mp4'));
  assert.deepEqual(
    [there.status, there.confirmation?.path, there.confirmation?.mediaId],
    [200, 'Regatta.mp4', mediaId],
  );
  const back = await transfer('pool', 'archive', 'Regatta.mp4');
  // Compares to a boolean, so that a failure doesn't print two megabytes of text.
  assert.equal(readFileSync(back.confirmation!.path, 'utf8') === content, true);
  // Both destinations hold the content by now, the archive through the pool, so neither gets a
  // second file.
  for (const [from, to, path] of [
    ['clips', 'pool', join(clips, 'a.mp4')],
    ['clips', 'archive', join(clips, 'a.mp4')],
  ] as const) {
    assert.equal((await transfer(from, to, path)).alreadyAvailable, true);
  }
  // Upper case keeps the length at 2,100,000 bytes, so size alone wouldn't show the change. The
  // altered file no longer counts as the copy, yet it isn't overwritten: the new one becomes
  // Regatta-2.mp4.
  writeFileSync(back.confirmation!.path, content.toUpperCase());
  const again = await transfer('clips', 'archive', join(clips, 'a.mp4'));
  assert.equal(again.confirmation?.path, join(archive, 'Regatta-2.mp4'));
});

test('what isn’t the same at the end is no copy', async () => {
  writeFileSync(join(clips, 'b.mp4'), 'another');
  // Counted before and after, to show that none of the failed transfers enters the library.
  const known = async () =>
    (await container.resolve('tricasterConnectionService').listMediaLibraryItems(operator.id)).length;
  const before = await known();
  const answers = ['changed'];
  peer.instead.set('/stream', (request, response) => {
    // Both "another" and "changed" have seven characters, so only their content tells them apart.
    // A HEAD request gets the length alone and uses up no answer.
    response.set('Content-Length', '7').end(request.method === 'HEAD' ? undefined : answers.shift());
  });
  const id = { mediaId: `media_${'b'.repeat(64)}` };
  const broken = await transfer('clips', 'pool', join(clips, 'b.mp4'), id);
  // The upload went through, but reading it back gives "changed" where "another" was sent. The
  // error warns that a file may remain at the destination.
  assert.deepEqual([broken.status, /verification failed.*may remain/.test(broken.error!)], [502, true]);
  peer.instead.set('/upload', (_request, response) => response.destroy());
  const cut = await transfer('clips', 'pool', join(clips, 'b.mp4'), id);
  assert.match(cut.error!, /^The connection to .+ broke off; the copied file/);
  // The source reads as "another" first and as "changed" the next time, so it is found to have
  // changed on the way: 409, and no copy counts.
  answers.push('another', 'changed');
  const changed = await transfer('pool', 'archive', 'b.mp4', id);
  assert.deepEqual([changed.status, changed.error], [409, 'Media source changed during transfer']);
  assert.equal(await known(), before);
});

test('only media go, between two sources that have any', async () => {
  // Each row holds source, destination, path, extra fields and the expected status. The file in
  // the 403 row exists in the pool, so it is refused for leaving the clips folder and not for
  // being absent. The TriCaster's path isn't in the library and gets 404.
  const cases: [string, string, string, object, number][] = [
    ['clips', 'clips', 'a.mp4', {}, 400],
    ['clips', 'atem', 'a.mp4', {}, 400],
    ['atem', 'clips', 'a.mp4', {}, 400],
    ['clips', 'archive', 'notes.txt', {}, 400],
    ['clips', 'archive', 'a.mp4', { mediaId: 'media_x' }, 400],
    ['clips', 'archive', 'gone.mp4', {}, 404],
    ['clips', 'archive', '../Pool/Regatta.mp4', {}, 403],
    ['clips', 'archive', 'a.mp4', { destinationId: 999 }, 404],
    ['tricaster', 'archive', 'D:\\Media\\a.mp4', {}, 404],
  ];
  for (const [from, to, path, more, status] of cases) {
    assert.equal((await transfer(from, to, path, more)).status, status, `${from} ${to} ${path}`);
  }
});
