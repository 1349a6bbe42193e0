/*
 * Tests the media catalog over HTTP on one real server that is opened once and closed after the
 * last test. Entries come in two ways: a scan reads the pool folder, and `sync` posts the listing
 * of a connected source. Each test registers its own accounts, but pool folder, database and
 * `news` are shared, so a test that moves or replaces the pool has to put it back. `root` is set
 * in `before`, which the helpers rely on.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { mkdirSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { after, before, mock, test } from 'node:test';
import { setTimeout } from 'node:timers/promises';
import { postJson, registerAccount, type TestAccount } from '../../../../tests/support/accounts.ts';
import { openServerHere } from '../../../../tests/support/openServerHere.ts';
import type {
  CatalogChange,
  CatalogChangeAnswer,
  CatalogScanAnswer,
  MediaCatalogAnswer,
  MediaCatalogItem,
  MediaCatalogStatsAnswer,
  SnapshotAnswer,
  SnapshotItem,
} from '../../../shared/mediaCatalog.ts';
import { ffmpegExecutable } from '../../utils/ffmpegExecutable.ts';

const { home, container, url, close } = await openServerHere();

const pool = container.resolve('mediaServerHostService').defaultPoolPath;
const accounts: TestAccount[] = [];
/** Whom `libraryChanged` told what. */
const news: [number, string][] = [];
let root: string;

before(async () => {
  root = `${url}/api/media-server/catalog`;
  const hub = container.resolve('socketHandler');
  // Replaces the real method, so nothing goes out over a socket; calls for other events are
  // dropped.
  mock.method(hub, 'emitToUser', (event: string, { action }: { action: string }, user: number) => {
    if (event === 'libraryChanged') news.push([user, action]);
  });
});
after(close);

/** Each test has a catalog of its own. */
async function newAccount(): Promise<TestAccount> {
  const account = await registerAccount(new URL(root).origin, `${accounts.length}@example.com`);
  accounts.push(account);
  return account;
}

/**
 * The default address changes with the number of accounts, not with each call. A test that adds
 * two sources of one type to an account gives the addresses itself.
 */
function addSource({ id }: TestAccount, sourceType: string, url = `http://10.0.0.${accounts.length}`): number {
  const connections = container.resolve('tricasterConnectionService');
  return connections.addConnection(id, null, `${sourceType} ${url}`, url, { sourceType }).id;
}

async function list(account: TestAccount, query: Record<string, string | number> = {}): Promise<MediaCatalogAnswer> {
  const answer = await fetch(`${root}?${new URLSearchParams(query as Record<string, string>)}`, {
    headers: account.headers,
  });
  // The message is built even when the status is right, so it reads a clone; otherwise the body
  // would be used up before `json()`.
  assert.equal(answer.status, 200, await answer.clone().text());
  return (await answer.json()) as MediaCatalogAnswer;
}
/**
 * Sorted by code units, so capitals come before small letters and the order of the server's answer
 * is lost. Tests of the order can't use this.
 */
const namesOf = ({ items }: { items: { name: string }[] }) => items.map(({ name }) => name).sort();

async function sync(account: TestAccount, connectionId: number, items: SnapshotItem[], more: object = {}) {
  const answer = await postJson(`${root}/connection-sync`, { connectionId, items, ...more }, account.headers);
  return { status: answer.status, ...((await answer.json()) as SnapshotAnswer & { error?: string }) };
}

/**
 * Gives back the status instead of checking it, so that refusals can be tested as well.
 */
async function change(account: TestAccount, { id }: Pick<MediaCatalogItem, 'id'>, wish: CatalogChange) {
  const headers = { ...account.headers, 'Content-Type': 'application/json' };
  const answer = await fetch(`${root}/${id}`, { method: 'PATCH', headers, body: JSON.stringify(wish) });
  return { status: answer.status, ...((await answer.json()) as CatalogChangeAnswer) };
}

/** Waits for the end of a scan that is on its way. */
async function scanned(account: TestAccount) {
  // Returns the first statistics that show no running scan, so callers read the error and counts
  // of the finished one.
  for (;;) {
    const answer = await fetch(`${root}/stats`, { headers: account.headers });
    const stats = (await answer.json()) as MediaCatalogStatsAnswer;
    if (!stats.scan.running) return stats;
    await setTimeout(20);
  }
}
/**
 * The POST answers while the scan is still on its way, so the result has to be waited for.
 */
async function scan(account: TestAccount) {
  await postJson(`${root}/sync`, {}, account.headers);
  return scanned(account);
}

/**
 * Creates missing folders, the pool itself included, which an earlier test may have removed.
 */
function putIntoPool(files: Record<string, string>): void {
  for (const [path, text] of Object.entries(files)) {
    mkdirSync(dirname(join(pool, path)), { recursive: true });
    writeFileSync(join(pool, path), text);
  }
}

test('scrolling shows each entry once, in every order', async () => {
  const account = await newAccount();
  putIntoPool(
    Object.fromEntries(
      Array.from({ length: 25 }, (_, index) => [`Day ${index % 3}/Clip ${index % 9}-${index}.mov`, '.']),
    ),
  );
  await scan(account);
  // No time at all, then one and the same moment in three notations. With the few names and
  // lengths below, nearly every order is full of ties, which is where paging could repeat or skip
  // an entry.
  const times = [undefined, '2026-01-31 18:00:00', '2026-01-31T18:00:00.000Z', 1_769_882_400_000];
  for (const url of ['http://10.1.0.1', 'http://10.1.0.2']) {
    const items = Array.from({ length: 30 }, (_, index) => {
      const changedAt = times[index % 4];
      const path = `Show/clip ${index % 7}-${index}.mp4`;
      return {
        path,
        name: `Clip ${index % 3}`,
        duration: index % 5,
        ...(changedAt && { changedAt, createdAt: changedAt }),
      };
    });
    await sync(account, addSource(account, 'tricaster', url), items);
  }
  const orders = ['', 'relevance', 'created-desc', 'added-desc', 'added-asc', 'changed-desc', 'name-asc', 'name-desc'];
  for (const sort of [...orders, 'length-asc', 'length-desc']) {
    for (const q of ['', 'clip']) {
      const seen: (string | number)[] = [];
      // The server's `nextOffset` moves the loop on, and null ends it: 85 entries at 7 a page take
      // 13 pages.
      for (let offset: number | null = 0; offset !== null; ) {
        const page: MediaCatalogAnswer = await list(account, { sort, q, limit: 7, offset });
        seen.push(...page.items.map(({ id }) => id));
        offset = page.nextOffset;
      }
      // 25 pool files and two sources of 30 make 85. Both numbers are needed: one entry shown
      // twice and another left out would still give a length of 85.
      assert.deepEqual([seen.length, new Set(seen).size], [85, 85], `${sort} ${q}`);
    }
  }
  // Leaves the files of the two sources out and counts those that the scan found.
  assert.equal((await list(account, { ownOnly: 'true' })).total, 25);
  const { items } = await list(account, { sort: 'changed-desc', limit: 200, sharedOnly: '' });
  // Times may come back with a blank and no zone. `2026-01-31 18:00:00` is read as
  // `2026-01-31T18:00:00Z`, since `Date.parse` would otherwise take it for local time.
  const moments = items.map(({ changed_at: at }) => Date.parse(at.includes('T') ? at : `${at.replace(' ', 'T')}Z`));
  assert.deepEqual(
    moments,
    moments.toSorted((a, b) => b - a),
  );
  // The next tests count what lies in the pool, so these files must go.
  rmSync(pool, { recursive: true });
});

test('every file is found by any word of its name, in any script', async () => {
  const account = await newAccount();
  // Two names are stored decomposed, with accents as separate characters. The Greek one ends in a
  // capital sigma, which `toLowerCase` turns into the final form `ς`, not `σ`.
  const names = [
    'Österreich Ärger.mp4',
    'CAFÉ Opening.mov'.normalize('NFD'),
    'ΣΟΦΟΣ Ανάλυση.mp4',
    'НОВОСТИ Киев.mp4',
    '東京 ガイド.mp4'.normalize('NFD'),
    '<b>Bold</b> & "quoted".png',
    '100%_final.wav',
    'Lap #3 (crop).mov',
    "O'Brien; DROP TABLE (1) [x].mp3",
  ];
  const source = addSource(account, 'local_folder', '/clips');
  // The closing tag is cut from the path because its slash would make a folder of what stands
  // before it; the name keeps it.
  await sync(
    account,
    source,
    names.map((path, index) => ({ path: path.replace('</b>', ''), name: path, size: index })),
  );
  const isFound = async (name: string, word: string) =>
    assert.ok(namesOf(await list(account, { q: word })).includes(name), `${word} finds ${name}`);
  for (const name of names) {
    // Without the extension, each piece between blanks is searched for, also `&`, `(1)` and `[x]`,
    // in six spellings: composed or decomposed, and as it is, in small letters or in capitals.
    for (const word of name.replace(/\.\w+$/, '').split(' ')) {
      for (const form of ['NFC', 'NFD']) {
        await isFound(name, word.normalize(form));
        await isFound(name, word.normalize(form).toLowerCase());
        await isFound(name, word.normalize(form).toUpperCase());
      }
    }
  }
  const found = async (q: string) => namesOf(await list(account, { q })).length;
  // `%` and `_` act as wildcards, so `op%ng` meets Opening and a lone `%` all nine names, while
  // `.*` has no special meaning. Several words may stand in any order, but one entry must have
  // them all: `mp4 киев` finds one, `киев café` none.
  assert.deepEqual(
    await Promise.all(['caf_ op%ng', 'ng%caf', '%', "' OR 1=1", '.*', 'mp4 киев', 'киев café'].map(found)),
    [1, 0, 9, 0, 0, 1, 0],
  );
  const [song] = (await list(account, { q: 'brien' })).items;
  await change(account, song!, { tags: ['Ähre', 'two words', 'say "hi"'] });
  // A word with `#` must be a whole tag, whatever its case, so `#ähr` finds nothing. Without `#`,
  // part of a tag is enough. Tags with a blank can't be reached by their first word.
  assert.deepEqual(
    await Promise.all(['#ähre', '#ähr', 'ähr', '#ähre brien', '#two', '#say'].map(found)),
    [1, 0, 1, 1, 0, 0],
  );
  // The two tags with blanks aren't offered, as a `#` word couldn't find them.
  assert.deepEqual((await list(account)).quickFilters, [{ tag: 'Ähre', count: 1 }]);
});

test('a source is taken over as it was listed, and people keep what they gave its files', async () => {
  const account = await newAccount();
  const source = addSource(account, 'tricaster');
  // so a pool lists a name that begins with a blank
  const blank = './ three.wav';
  const files = ['A/B/one.mp4', 'A/two.png', blank].map((path) => ({ path, size: 5, duration: 3 }));
  // A path that leads out of the source, a file that is no media, an empty path and no item at
  // all: they are skipped, and the three good files are still taken over.
  const strays = [{ path: '..\\other\\clip.mp4' }, { path: 'notes.pdf' }, { path: '' }, null as never];
  const first = await sync(account, source, [...files, ...strays], { folders: ['Empty/In'], completeFolderScan: true });
  assert.deepEqual([first.status, first.syncedItems], [200, 3]);
  const before = await list(account, { sort: 'name-asc' });
  // A collection counts the files in its subfolders too, so `A` has 2. `Empty` is known just from
  // the list of folders, and the file at the top belongs to no collection.
  assert.deepEqual(
    before.collections.map(({ path, count }) => [path, count]),
    [
      ['A', 2],
      ['Empty', 0],
    ],
  );
  assert.deepEqual(
    before.collections[0]!.previewItems.map(({ name }) => name),
    ['two.png', 'one.mp4'],
  );
  // Keeps the entry as it was before the change; its id and time are compared further down.
  const [one] = before.items;
  await change(account, one!, { tags: ['live'], favorite: true, name: 'Opening' });

  // With `completeScan: false`, missing files stay. The empty folder list removes nothing either,
  // although it is called complete.
  await sync(account, source, [{ path: 'four.mp4' }], { completeScan: false, folders: [], completeFolderScan: true });
  const partial = await list(account);
  assert.deepEqual(
    [namesOf(partial), partial.collections.length],
    [['Opening', 'four.mp4', 'three.wav', 'two.png'], 2],
  );
  // A listing is complete unless it says otherwise, so `four.mp4` and the renamed entry vanish
  // from the list, and `Empty` with them.
  await sync(account, source, files.slice(1), { folders: ['A'], completeFolderScan: true });
  const complete = await list(account);
  assert.deepEqual([namesOf(complete), complete.collections.length], [['three.wav', 'two.png'], 1]);
  // All three files are listed with a tag from the source. `one.mp4` comes back with the tag
  // `live` that a person gave it, so `#brought` finds just the other two.
  await sync(
    account,
    source,
    files.map((file) => ({ ...file, tags: ['brought'] })),
  );
  assert.deepEqual(namesOf(await list(account, { q: '#brought' })), ['three.wav', 'two.png']);
  const [back] = (await list(account, { q: '#live', favorite: 'true' })).items;
  // The returned file has its old id, tag and favorite mark, but the name is the file's own again,
  // not `Opening`.
  assert.deepEqual(
    [back!.id, back!.name, back!.duration, back!.updated_at >= one!.updated_at],
    [one!.id, 'one.mp4', 3, true],
  );
  // The size goes from 5 to 6, so this is another version and the old length of 3 no longer holds.
  // Once 7 is known for size 6, a listing without a length doesn't erase it.
  const newCut = { path: 'A/B/one.mp4', size: 6 };
  await sync(account, source, [newCut], { completeScan: false });
  assert.equal((await list(account, { q: '#live' })).items[0]!.duration, null, 'nobody has measured it yet');
  await sync(account, source, [{ ...newCut, duration: 7 }], { completeScan: false });
  await sync(account, source, [newCut], { completeScan: false });
  assert.equal((await list(account, { q: '#live' })).items[0]!.duration, 7);

  const own = { sharedOnly: 'true', connectionId: source };
  assert.equal((await list(account, own)).total, 3);
  // A folder includes its subfolders unless `directFolderOnly` is set. Slashes around its name
  // don't matter, and without a folder the direct files are those at the top.
  assert.deepEqual(namesOf(await list(account, { folder: 'A' })), ['one.mp4', 'two.png']);
  assert.deepEqual(namesOf(await list(account, { folder: '/A/', directFolderOnly: 'true' })), ['two.png']);
  assert.deepEqual(namesOf(await list(account, { directFolderOnly: 'true', type: 'audio' })), ['three.wav']);
  // An offset beyond the end gives an empty page without a next one, yet the right total.
  const tiles = await list(account, { type: 'collection', offset: 100, q: 'a #live' });
  assert.deepEqual([tiles.total, tiles.items, tiles.nextOffset], [1, [], null]);
  assert.deepEqual(namesOf(await list(account, { type: 'graphics' })), ['two.png']);
  // Limits are held between 1 and 200, so 500 becomes 200 and -5 becomes 1; zero or a word gives
  // the usual 60. An offset that is negative or no number becomes 0.
  const ranges = [
    ['0', ''],
    ['500', 'x'],
    ['-5', '-10'],
    ['two', '2'],
  ].map(async ([limit, offset]) => {
    const page = await list(account, { limit: limit!, offset: offset! });
    return [page.limit, page.offset];
  });
  assert.deepEqual(await Promise.all(ranges), [
    [60, 0],
    [200, 0],
    [1, 0],
    [60, 2],
  ]);
  // One item above the limit. The listing is refused as a whole, so the three known entries
  // remain, though a complete listing without them would have dropped them.
  const many = Array.from({ length: 20_001 }, (_, index) => ({ path: `${index}.mp4` }));
  const { status, error } = await sync(account, source, many);
  assert.deepEqual([status, error], [400, 'Media source scan exceeds the 20,000 item limit']);
  assert.equal((await list(account)).total, 3);
});

test('a record library is seen by nobody else, and keeps files that could not be confirmed', async () => {
  const [account, other] = [await newAccount(), await newAccount()];
  const source = addSource(account, 'record_library', 'https://10.2.0.1');
  await sync(account, source, [{ path: 'a.mp4' }, { path: 'b.mp4' }, { path: 'c.mp4' }]);
  // `a.mp4` is listed and `b.mp4` reported as unconfirmed, so both stay and are counted; `c.mp4`
  // is in neither list and goes. The 7 among the paths is ignored.
  const { syncedItems } = await sync(account, source, [{ path: 'a.mp4' }], { unverifiedPaths: ['b.mp4', 7] });
  const { items } = await list(account);
  assert.deepEqual([syncedItems, namesOf({ items })], [2, ['a.mp4', 'b.mp4']]);
  // Strangers get 404 for the entry, for the source and when they add a team id, so the answer is
  // that of something that doesn't exist.
  assert.equal((await change(other, items[0]!, { favorite: true })).status, 404);
  assert.equal((await sync(other, source, [])).status, 404);
  const asked = await fetch(`${root}?sharedOnly=true&connectionId=${source}&teamId=1`, { headers: other.headers });
  assert.equal(asked.status, 404);
  // Its owner may see this connection, so the refusal is a 400 that names the reason.
  const switcher = addSource(account, 'blackmagic_atem', '10.2.0.2');
  const refused = await fetch(`${root}?sharedOnly=true&connectionId=${switcher}`, { headers: account.headers });
  const error = 'This connection cannot provide Media Library files';
  assert.deepEqual([refused.status, await refused.json()], [400, { error }]);
});

test('a scan finds what lies in the pool, also after one that was cut off', async () => {
  const account = await newAccount();
  const outside = join(home, 'outside.mp4');
  writeFileSync(outside, 'secret');
  // Two of these count: `a.mp4` and `News/b.wav`. Hidden files, hidden folders, other types and
  // the link that leads out of the pool are passed over.
  putIntoPool({ 'a.mp4': 'a', 'News/b.wav': 'b', 'News/.hidden.mp4': '', '.trash/c.mp4': '', 'notes.txt': '' });
  symlinkSync(outside, join(pool, 'link.mp4'));
  assert.equal((await scan(account)).scan.indexed, 2);
  const [a] = (await list(account, { q: 'a.mp4' })).items;
  await change(account, a!, { tags: ['live'], favorite: true, name: 'Opening' });

  // A file that has gone from the pool keeps its entry and tags and turns offline, unlike one that
  // a source no longer lists.
  rmSync(join(pool, 'a.mp4'));
  await scan(account);
  const gone = await list(account, { q: '#live' });
  assert.deepEqual([gone.items[0]!.status, gone.collections.map(({ name }) => name)], ['offline', ['News']]);
  putIntoPool({
    'a.mp4': 'a',
    ...Object.fromEntries(Array.from({ length: 400 }, (_, index) => [`Many/${index}.mp4`, '.'])),
  });
  // while somebody else writes, it gets no further than to the first files
  const db = container.resolve('database').getDb();
  // Holds SQLite's write lock until the COMMIT below.
  db.exec('BEGIN IMMEDIATE');
  const begin = async () => {
    const answer = await postJson(`${root}/sync`, {}, account.headers);
    return { status: answer.status, ...((await answer.json()) as CatalogScanAnswer) };
  };
  assert.equal((await begin()).status, 202);
  // A request during a scan starts no second one: it answers 200 with `accepted: false` and the
  // progress so far. Asking again until files have been counted makes sure that the scan is cut
  // off in the middle.
  let again = await begin();
  while (again.scan.scanned === 0) again = await begin();
  assert.deepEqual([again.status, again.accepted], [200, false]);
  // Awaited only after the COMMIT, because a write that waits for the lock can't end before it.
  const cutOff = container.resolve('mediaCatalogService').close();
  db.exec('COMMIT');
  await cutOff;
  assert.ok((await scanned(account)).scan.error);
  const { scan: last, total } = await scan(account);
  // The 400 new files, `a.mp4` and `News/b.wav` make 402; nothing is left out or doubled by the
  // scan that was cut off.
  assert.deepEqual([last.error, last.scanned, last.indexed, total], [null, 402, 402, 402]);
  const [back] = (await list(account, { q: '#live', favorite: 'true' })).items;
  assert.deepEqual([back!.id, back!.name, back!.status], [a!.id, 'a.mp4', 'ready']);

  // A plain file in the pool's place makes reading the folder fail. Such a scan must not turn
  // entries offline, since it couldn't look for their files. The folder is put back for the tests
  // that follow.
  renameSync(pool, `${pool} elsewhere`);
  writeFileSync(pool, 'no folder');
  assert.match((await scan(account)).scan.error!, /ENOTDIR/);
  assert.equal((await list(account, { q: '#live' })).items[0]!.status, 'ready', 'nobody has looked for it');
  rmSync(pool);
  renameSync(`${pool} elsewhere`, pool);

  news.length = 0;
  const other = await newAccount();
  await sync(other, addSource(other, 'tricaster'), [{ path: 'x.mp4' }]);
  await change(account, back!, { favorite: false });
  // Both entries name `account`, although `other` synced the source: the news goes to the pool's
  // owner, not to whoever caused it.
  assert.deepEqual(
    news,
    [
      [account.id, 'sharedCatalogSynced'],
      [account.id, 'catalogItemUpdated'],
    ],
    'the owner alone',
  );
  const elsewhere = { ...other.headers, 'Sec-Fetch-Site': 'cross-site' };
  assert.equal((await postJson(`${root}/sync`, {}, elsewhere)).status, 403);
});

test('a pool that moves during a scan is scanned where it is now', async () => {
  const account = await newAccount();
  putIntoPool({ 'old.mp4': 'old' });
  const moved = join(home, 'Moved');
  mkdirSync(moved);
  writeFileSync(join(moved, 'new.mp4'), 'new');
  const db = container.resolve('database').getDb();
  db.exec('BEGIN IMMEDIATE'); // the scan waits to write what it has found
  await postJson(`${root}/sync`, {}, account.headers);
  const host = container.resolve('mediaServerHostService');
  // Moves the pool while the scan of the old folder is still held up by the lock.
  await host.setPoolPath(moved, account.id);
  db.exec('COMMIT');
  await scanned(account);
  // Undefined means no entry at all. `old.mp4` must be neither ready nor offline, as it still lies
  // in the old folder.
  const statusOf = async (name: string) => (await list(account, { q: name })).items[0]?.status;
  assert.deepEqual([await statusOf('new.mp4'), await statusOf('old.mp4')], ['ready', undefined], 'old.mp4 isn’t gone');
  // The next test writes into the first pool again.
  await host.setPoolPath(pool, account.id);
});

test('a picture is made once for each version of a file, and of nothing outside the pool', async () => {
  const account = await newAccount();
  const clip = join(pool, 'colour.mp4');
  // Draws a clip of one colour, 0.2 seconds long, over the one before, so the path stays the same
  // while the content changes.
  const draw = (colour: string) =>
    execFileSync(ffmpegExecutable!, [
      ...['-loglevel', 'error', '-y', '-f', 'lavfi', '-i', `color=${colour}:s=640x480:d=0.2`, clip],
    ]);
  mkdirSync(pool, { recursive: true });
  draw('red');
  await scan(account);
  const [item] = (await list(account, { q: 'colour' })).items;
  const picture = async () => {
    const answer = await fetch(new URL(item!.thumbnailUrl, root), { headers: account.headers });
    return { status: answer.status, bytes: Buffer.from(await answer.arrayBuffer()) };
  };
  // Two requests at the same time must get the same bytes; `ffd8` is how a JPEG begins.
  const [first, same] = await Promise.all([picture(), picture()]);
  assert.deepEqual([first.status, first.bytes.subarray(0, 2).toString('hex'), first], [200, 'ffd8', same]);
  // No scan runs in between, so the new version has to be noticed when the picture is asked for.
  draw('blue');
  assert.notDeepEqual((await picture()).bytes, first.bytes);
  rmSync(clip);
  // The catalog still has the entry, but its path now leads out of the pool, which the picture
  // route has to find out by itself.
  symlinkSync(join(home, 'outside.mp4'), clip);
  assert.equal((await picture()).status, 404);
});
