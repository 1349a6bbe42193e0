/*
 * Runs MediaLibraryStore against a test database and checks how listings and what people entered
 * by hand come together. The first test takes one account through a series of listings, each
 * building on the state the last one left. The second sends large listings at the same time.
 */
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { openTestDatabase } from '../../../../../tests/support/testDatabase.ts';
import { UserRepository } from '../../../repositories/UserRepository.ts';
import { buildStableMediaId } from '../mediaId.ts';
import { MediaLibraryStore } from './MediaLibraryStore.ts';

const { database, cleanUp } = openTestDatabase();
after(cleanUp);
const db = database.getDb();
const store = new MediaLibraryStore(db);

/**
 * Each test gets its own user with two sources, so its counts are not touched by the rows of the
 * other.
 */
function account(email: string) {
  const user = new UserRepository(database).create({ email }).id;
  const add = db.prepare('INSERT INTO tricaster_connections (user_id, name, url) VALUES (?, ?, ?)');
  const source = (name: string) => Number(add.run(user, name, name).lastInsertRowid);
  return { user, clips: source('Clips'), other: source('Other') };
}
const sync = (user: number, listing: Parameters<typeof store.syncMediaLibraryStructure>[2]) =>
  store.syncMediaLibraryStructure(user, null, listing);
/**
 * Maps each path to its state, missing files included, so that one comparison shows what a listing
 * did to the whole account.
 */
const states = async (user: number) =>
  Object.fromEntries(
    (await store.listMediaLibraryItems(user, null, { includeMissing: true })).map(({ path, source }) => [path, source]),
  );

test('a listing brings the library up to date and keeps what people said of their files', async () => {
  const { user, clips, other } = account('sync@example.com');
  const given = { name: 'Opening', tags: '#a, a,b', virtualFolder: ' News  2024 ', size: 5, source: 'uploaded' };
  // The id is built from "clip.mp4" though the file is clip-2.mp4, so it can't be mistaken for one
  // that the store derived from the path.
  const published = store.upsertMediaLibraryItem(user, null, clips, ' /m/clip-2.mp4 ', {
    ...given,
    mediaId: buildStableMediaId({ name: 'clip.mp4', size: 5 }),
  });
  assert.deepEqual(
    [published.virtualFolder, published.tags, published.path],
    ['News 2024', ['a', 'b'], '/m/clip-2.mp4'],
  );
  store.upsertMediaLibraryItem(user, null, clips, '/m/hidden.mp4', { source: 'hidden' });
  store.upsertMediaLibraryItem(user, null, clips, '/m/gone.mp4', {});
  store.upsertMediaLibraryItem(user, null, other, '/o/a.mp4', {});

  const listed = { connectionId: clips, path: '/m/clip-2.mp4', name: 'clip-2', size: 5 };
  // Two of these four count: source 999 is not allowed, and null has neither source nor path.
  const items = [listed, { connectionId: clips, path: '/m/hidden.mp4' }, { connectionId: 999, path: '/x.mp4' }, null];
  const listing = { items, folders: ['Sport', 'sport '], allowedConnectionIds: [clips, other] };
  const kept = await sync(user, { ...listing, markMissing: false });
  // The two writings of the folder end as one, in the later form. "News 2024" is not among them,
  // since a file's collection makes no folder entry.
  assert.deepEqual([kept.syncedItems, kept.missingItems, kept.folders.map(({ name }) => name)], [2, 0, ['sport']]);
  assert.equal((await states(user))['/m/gone.mp4'], 'discovered');
  // The same listing with marking left on finds gone.mp4. The file of the other source is spared,
  // because no row came from there and it was not named as synced.
  assert.equal((await sync(user, listing)).missingItems, 1);
  assert.deepEqual(await states(user), {
    '/m/clip-2.mp4': 'discovered',
    '/m/gone.mp4': 'missing',
    '/m/hidden.mp4': 'hidden',
    '/o/a.mp4': 'discovered',
  });
  // The listed name "clip-2" is just the file's own name, so "Opening" stays, and with the size
  // still 5 the id given at the start stays too.
  const same = store.getMediaLibraryItem(user, null, clips, '/m/clip-2.mp4')!;
  assert.deepEqual([same.mediaId, same.name, same.tags], [published.mediaId, 'Opening', ['a', 'b']]);
  // Size 6 under the same path means other content, so the id is built anew from file name and
  // size.
  await sync(user, { items: [{ ...listed, size: 6 }] });
  const replaced = store.getMediaLibraryItem(user, null, clips, '/m/clip-2.mp4')!;
  assert.equal(replaced.mediaId, buildStableMediaId({ name: 'clip-2.mp4', size: 6 }), 'another file under the name');

  // No files are sent, but both sources are named as synced, so all their files go missing except
  // the hidden one, which keeps its state.
  await sync(user, { syncedConnectionIds: [clips, other], folders: ['News'], replaceFolders: true });
  assert.deepEqual(await store.listMediaLibraryItems(user), [await hidden()]);
  // "sport" was replaced, and "News 2024" is gone because its one file is no longer visible.
  assert.deepEqual(store.buildVirtualFolderList(user), ['News']);
  async function hidden() {
    const all = await store.listMediaLibraryItems(user, null, { includeMissing: true });
    return all.find(({ source }) => source === 'hidden')!;
  }
});

// Each listing takes 12 slices of 25 and lets other work in after each, so the three would mix if
// they did not queue. Mixed rows would show as wrong counts or as missing files.
test('listings of thousands of files that come at once are each taken whole', async () => {
  const { user, clips, other } = account('many@example.com');
  const listingOf = (connectionId: number) => ({
    items: Array.from({ length: 300 }, (_, index) => ({ connectionId, path: `/${index}.mp4`, size: index })),
  });
  const answers = await Promise.all([clips, other, clips].map((id) => sync(user, listingOf(id))));
  assert.deepEqual(
    answers.map(({ syncedItems, missingItems }) => [syncedItems, missingItems]),
    [
      [300, 0],
      [300, 0],
      [300, 0],
    ],
  );
  // The third listing repeats the first, so its 300 files update rows instead of adding any.
  assert.equal((await store.listMediaLibraryItems(user)).length, 600);
});
