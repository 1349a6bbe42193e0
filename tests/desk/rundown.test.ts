/*
 * Drives the playlist API of one server over HTTP as two accounts, while socket pages record what
 * is pushed to them. Requests go through call, which hands back the status, or through ok, which
 * insists on 200; openPage adds the listening side. The tests share the server and run in order,
 * so rows and files that one leaves behind are there for the next. That is why a test looks at the
 * last row, or first opens the desk with file null where it counts on exact rows.
 */
import assert from 'node:assert/strict';
import { after, before, describe, test } from 'node:test';
import type { Socket } from 'socket.io-client';
import { colourSchemes } from '../../app/shared/graphicColours.ts';
import type { PlaylistItem } from '../../app/shared/rundown.ts';
import { connectPage, postJson, registerAccount, type TestAccount } from '../support/accounts.ts';
import { startTestServer, type TestServer } from '../support/startTestServer.ts';

let server: TestServer;
let ada: TestAccount;
let eve: TestAccount;
const pages: Socket[] = [];

// The server comes first, as both registrations need its address.
before(async () => {
  server = await startTestServer();
  ada = await registerAccount(server.url, 'ada@example.com');
  eve = await registerAccount(server.url, 'eve@example.com');
});
after(async () => {
  for (const page of pages) page.close();
  await server.stop();
});

/**
 * Only a cast: nothing checks an answer against it. Where a bare array or another shape comes
 * back, the tests cast again through unknown.
 */
type Answer = { playlist: PlaylistItem[]; item: PlaylistItem; [key: string]: unknown };

/**
 * A body makes it a POST, none a GET; an empty object counts as a body and is posted. The answer
 * is read as JSON whatever the status, so error bodies can be compared too.
 */
async function call(who: TestAccount, path: string, body?: object) {
  const url = `${server.url}/api/${path}`;
  const response = body ? await postJson(url, body, who.headers) : await fetch(url, { headers: who.headers });
  return { status: response.status, answer: (await response.json()) as Answer };
}

/**
 * For steps that have to succeed. The message names the path and the start of the answer, since a
 * bare status would not tell which call of a long test failed.
 */
async function ok(who: TestAccount, path: string, body?: object): Promise<Answer> {
  const { status, answer } = await call(who, path, body);
  assert.equal(status, 200, `${path}: ${JSON.stringify(answer).slice(0, 200)}`);
  return answer;
}

/**
 * Records events in their order of arrival once the socket is connected, so a page must be opened
 * before the change whose push is wanted.
 */
async function openPage(who: TestAccount) {
  const page = await connectPage(server.url, { token: who.token });
  pages.push(page);
  const received: { event: string; payload: unknown }[] = [];
  page.onAny((event, payload) => received.push({ event, payload }));
  /** Presses a key and waits for its event: what was sent before it has arrived then. */
  const settled = async () => {
    // The listener has to stand before the request goes out, or the event could come first and the
    // wait would never end. The press itself lands in received as control:play, so tests filter by
    // event or expect it.
    const pressed = new Promise((done) => page.once('control:play', done));
    await fetch(`${server.url}/api/streamdeck/play?token=${who.render_token}`);
    await pressed;
  };
  return { received, settled };
}

const column = (rows: PlaylistItem[], key: string) => rows.map((row) => row[key]);

// Thirty adds, then couple, reorder, uncouple, duplicate, delete and import make 36 changes. They
// go through change, which notes the rows of each answer; save and load go through ok, because no
// push is expected from them. In the end the pushes to the second page must equal that list in
// number, order and content.
test('a timeline of thirty clips and sounds lives through everything an operator does with it', async () => {
  const second = await openPage(ada);
  const changes: PlaylistItem[][] = [];
  const change = async (path: string, body: object) => {
    const answer = await ok(ada, `playlist/${path}`, body);
    changes.push(answer.playlist);
    return answer;
  };

  // Clips 2, 5, 8 and so on are sounds. The durations run 4, 5, 6, 7, 8 and begin again, so
  // neighbours differ and a wrong sum shows.
  for (let clip = 0; clip < 30; clip += 1) {
    const sound = clip % 3 === 2;
    await change('add', {
      template: '__tricaster__',
      duration: 4 + (clip % 5),
      tricasterPath: sound ? `/Sound/${clip}.wav` : `/Clips/${clip}.mov`,
      suggestedText: `clip ${clip}`,
    });
  }
  const ids = column(changes.at(-1)!, 'id');
  const coupled = (await change('couple', { itemIds: ids, bucketId: 'show' })).playlist;
  const lengths = coupled.map((row) => Number(row.duration));
  // A row starts at the sum of the lengths before it: 4, 5, 6 give 0, 4, 9, and row 5 starts at 4
  // + 5 + 6 + 7 + 8 = 30.
  const ends = lengths.map((_, index) => lengths.slice(0, index).reduce((sum, length) => sum + length, 0));
  assert.deepEqual(column(coupled, 'startOffset'), ends);

  await change('reorder', { order: ids.toReversed() });
  // After the reversal ids[0] is last, so finding ids[10] at the end shows that the uncoupling
  // moved the released row there.
  const released = (await change('uncouple', { bucketId: 'show', itemIds: [ids[10]] })).playlist;
  assert.equal(released.at(-1)?.id, ids[10]);
  const copied = await change('duplicate', { sourceId: ids[5], insertAfterId: ids[5] });
  assert.equal(copied.playlist.length, 31);
  // The copy stands right behind its source and has the same offset, 30, and the same bucket,
  // though the rows were reversed after that offset was set.
  const copy = copied.playlist[copied.playlist.findIndex((row) => row.id === ids[5]) + 1]!;
  assert.deepEqual([copy.id, copy.startOffset, copy.bucketId], [copied.itemId, ends[5], 'show']);

  const saved = copied.playlist;
  await ok(ada, 'playlist/save', { filename: 'Show', playlist: saved });
  // Makes the desk differ from the file, so that the import has a row to bring back.
  await change('delete', { id: ids[0] });
  const loaded = await ok(ada, 'playlist/load?file=Show.json');
  const imported = (await change('import', loaded)).playlist;
  // Compared column by column, so a failure names the key that was lost. The ids are among them:
  // an import must keep them.
  for (const key of [
    'id',
    'startOffset',
    'duration',
    'bucketId',
    'videoOriginalDuration',
    'suggestedText',
    'placement',
  ]) {
    assert.deepEqual(column(imported, key), column(saved, key), key);
  }

  await second.settled();
  const pushed = second.received.filter(({ event }) => event === 'playlist:update').map(({ payload }) => payload);
  assert.deepEqual(pushed, changes);
  assert.deepEqual((await call(ada, 'playlist')).answer, changes.at(-1));
});

test('an updated row is answered, saved into the open file and not pushed', async () => {
  const page = await openPage(ada);
  const { item } = await ok(ada, 'playlist/add', { f0: 'Ada' });
  // call sends just the account's own headers, so the update is posted directly, with the open
  // file named in a header. The name is percent-encoded there, as it is in the query below.
  const headers = { ...ada.headers, 'X-Torva-Rundown-Filename': 'Night%20Show' };
  const answer = await postJson(`${server.url}/api/playlist/update`, { id: item.id, f0: 'Grace' }, headers);
  assert.equal(((await answer.json()) as Answer).playlist.at(-1)?.f0, 'Grace');
  assert.equal((await ok(ada, 'playlist/load?file=Night%20Show')).playlist.at(-1)?.f0, 'Grace');
  await page.settled();
  // The one push belongs to the add; the update must not cause a second.
  assert.equal(page.received.filter(({ event }) => event === 'playlist:update').length, 1);
});

test('a saved rundown that is changed by its id leaves the desk as it is, and one that is open changes there', async () => {
  await ok(ada, 'playlist/save', { filename: 'Late', playlist: [{ id: 5, f0: 'late' }] });
  // With null the desk starts empty, so the rows compared below are those added here and none from
  // earlier tests.
  await ok(ada, 'playlist/open', { file: null });
  const desk = (await ok(ada, 'playlist/add', { f0: 'desk' })).playlist;
  await ok(ada, 'playlist/save-as', { title: 'Desk' });
  const { playlists } = (await ok(ada, `torvaconnect/playlists?token=${ada.render_token}`)) as unknown as {
    playlists: { id: number; name: string }[];
  };
  // The server gives out the ids, so they are looked up by name; a missing name stops the test
  // here with a TypeError.
  const idOf = (wanted: string) => playlists.find(({ name }) => name === wanted)!.id;

  const page = await openPage(ada);
  await ok(ada, 'playlist/add', { f0: 'later', playlistId: idOf('Late') });
  await page.settled();
  // One add to a rundown that is not open gives two pushes: the rows of Late, then those of the
  // desk again, so a page that shows the latest push ends on its own rundown.
  const pushed = page.received.filter(({ event }) => event === 'playlist:update');
  assert.deepEqual(
    pushed.map(({ payload }) => column(payload as PlaylistItem[], 'f0')),
    [['late', 'later'], ['desk']],
  );

  // Desk is open, so a change by its id must show on the desk, under its id and in the file.
  await ok(ada, 'playlist/update', { id: desk[0]!.id, f0: 'changed', playlistId: idOf('Desk') });
  for (const path of ['playlist', `playlist?playlistId=${idOf('Desk')}`]) {
    assert.deepEqual(column((await call(ada, path)).answer as unknown as PlaylistItem[], 'f0'), ['changed']);
  }
  assert.deepEqual(column((await ok(ada, 'playlist/load?file=Desk')).playlist, 'f0'), ['changed']);

  // The palette is set by the id of Desk and read back from its file. The row is added by the id
  // of Default, yet has to turn up in Desk, the file that is open.
  await ok(ada, 'settings/news-suite-package', { colours: colourSchemes.Signal, playlistId: idOf('Desk') });
  await ok(ada, 'playlist/add', { f0: 'more', playlistId: idOf('Default') });
  const { playlist, newsSuitePalette } = await ok(ada, 'playlist/load?file=Desk');
  assert.deepEqual([column(playlist, 'f0'), newsSuitePalette], [['changed', 'more'], colourSchemes.Signal]);
});

test('rows that only a desktop carries out keep all that they say, wherever they go', async () => {
  const page = { action: 'web', url: 'tides.example/quay', priority: 1 };
  const cut = {
    action: 'switcher',
    switcher: { id: 7, name: 'Truck desk' },
    destination: 'preview',
    output: 'v2',
    choice: { kind: 'layout', id: 'halves', name: 'Two halves' },
    sources: { input1: { id: 'input1', label: 'Guest' }, background: { id: 'black', label: 'Black' } },
  };
  // Picks just the keys that were sent, chosen by the row's action, since the rows also have ids
  // and other fields. A key lost on the way becomes undefined and fails the strict comparison.
  const keysOf = (rows: PlaylistItem[]) =>
    rows.map((row) => Object.fromEntries(Object.keys(row.action === 'web' ? page : cut).map((key) => [key, row[key]])));
  await ok(ada, 'playlist/open', { file: null });
  // Each row is doubled behind itself, which gives page, page, cut, cut.
  for (const row of [page, cut]) {
    const added = await ok(ada, 'playlist/add', { template: '__info__', fields: '', duration: 0, ...row });
    await ok(ada, 'playlist/duplicate', { sourceId: added.item.id, insertAfterId: added.item.id });
  }
  await ok(ada, 'playlist/save-as', { title: 'Quay' });
  // Clearing the desk between saving and opening makes sure that the rows come from the file and
  // are not left over.
  await ok(ada, 'playlist/open', { file: null });
  const { playlist } = await ok(ada, 'playlist/open', { file: 'Quay.json' });
  assert.deepEqual(keysOf(playlist), [page, page, cut, cut]);
  assert.deepEqual(keysOf((await ok(eve, 'playlist/import', { playlist })).playlist), keysOf(playlist));

  const booking = { dateKey: '2027-01-04', slot: 20, name: 'Quay', playlist };
  await ok(ada, 'playlist-scheduler/block', booking);
  const { blocks } = (await ok(ada, 'playlist-scheduler?startDate=2027-01-04')) as unknown as { blocks: Answer[] };
  assert.deepEqual(keysOf(blocks[0]!.playlist), keysOf(playlist));
});

describe('what a request gets wrong', () => {
  // Each case is path, body, status and exact answer. Refusals with 400 or 404 carry status and
  // message, those with 500 just an error. Similar input can end differently: a blank file name is
  // 404 for delete-file but 400 for delete-empty-file.
  const cases: [string, object, number, object][] = [
    ['add', { playlistId: 'abc' }, 400, { status: 'error', message: 'invalid playlistId' }],
    ['add', { playlistId: 99_999 }, 500, { error: 'Playlist not found or access denied' }],
    ['update', {}, 400, { status: 'error', message: 'missing id' }],
    ['delete', { id: null }, 404, { status: 'error', message: 'Item not found' }],
    ['pool', { draggedId: 1 }, 400, { status: 'error', message: 'missing draggedId or targetId' }],
    ['couple', { itemIds: 0, bucketId: 'g' }, 400, { status: 'error', message: 'missing itemIds or bucketId' }],
    [
      'uncouple',
      { bucketId: 'g', itemIds: null },
      400,
      { status: 'error', message: 'itemIds must be a non-empty array' },
    ],
    ['bucket/duration', { bucketId: 'g' }, 400, { status: 'error', message: 'missing bucketId or duration' }],
    ['bucket/meta', { bucketId: 'g' }, 400, { status: 'error', message: 'missing name or collapsed' }],
    ['bucket/meta', { bucketId: 'none', name: 'x' }, 500, { error: 'Bucket not found or empty' }],
    ['reorder', { order: [], playlistId: '' }, 400, { status: 'error', message: 'invalid playlistId' }],
    ['import', {}, 400, { status: 'error', message: 'missing playlist array' }],
    ['import', { playlist: 'rows' }, 500, { error: 'Invalid playlist format' }],
    ['duplicate', { sourceId: 1 }, 404, { status: 'error', message: 'Item not found' }],
    ['save', { playlist: [] }, 400, { status: 'error', message: 'missing filename' }],
    ['delete-file', { file: ' ' }, 404, { status: 'error', message: 'not found' }],
    ['delete-empty-file', { file: ' ' }, 400, { status: 'error', message: 'missing file' }],
  ];
  for (const [path, body, status, answer] of cases) {
    test(`${path} ${JSON.stringify(body)}`, async () => {
      assert.deepEqual(await call(ada, `playlist/${path}`, body), { status, answer });
      // The same faulty body without an account must get the refusal for authentication, so that
      // check has to come before those of the body.
      const anonymous = await postJson(`${server.url}/api/playlist/${path}`, body);
      assert.deepEqual(await anonymous.json(), { error: 'Authentication required' });
    });
  }
});

test('two accounts never see or change what the other has, also with guessed ids', async () => {
  const { item } = await ok(ada, 'playlist/add', { f0: 'mine' });
  await ok(ada, 'playlist/couple', { itemIds: [item.id], bucketId: 'secret' });
  await ok(ada, 'playlist/save', { filename: 'Secret', playlist: [{ id: item.id }] });
  const { id: sourceId } = (await call(ada, 'api-sources', { name: 'Feed', url: 'http://127.0.0.1/', auth: 'hidden' }))
    .answer.source as { id: number };
  const block = { scope: 'personal', dateKey: '2030-01-01', slot: 3, playlist: [] };
  const { id: blockId } = await ok(ada, 'playlist-scheduler/block', block);
  const { playlists } = (await ok(ada, `torvaconnect/playlists?token=${ada.render_token}`)) as unknown as {
    playlists: { id: number }[];
  };
  // A snapshot of what ada can read, taken before and after eve's requests. serverTime is left
  // out, as it would differ between two readings that are otherwise equal.
  const look = () =>
    Promise.all(
      [
        'playlist',
        'playlist/files',
        'playlist/load?file=Secret',
        'api-sources',
        'settings/news-suite-package',
        'playlist-scheduler?scope=personal&startDate=2030-01-01',
      ].map(async (path) => {
        const { serverTime, ...rest } = Object(await ok(ada, path));
        return rest;
      }),
    );
  const before = await look();
  const page = await openPage(ada);

  // One body holds the fields that the various paths read, pointing at ada's row, bucket or file,
  // so that the loops can send it to each of them.
  const named = { id: item.id, itemIds: [item.id], order: [item.id], bucketId: 'secret', f0: 'stolen', duration: 1 };
  const pointed = { ...named, sourceId: item.id, draggedId: item.id, targetId: item.id, name: 'x', file: 'Secret' };
  const paths = ['update', 'delete', 'pool', 'couple', 'uncouple', 'bucket/duration', 'bucket/meta', 'reorder'];
  // Naming one of ada's playlists is refused outright: 404 for reading its rows or values, 500 for
  // its settings and for each change.
  for (const { id: playlistId } of playlists) {
    assert.equal((await call(eve, `playlist?playlistId=${playlistId}`)).status, 404);
    assert.equal((await call(eve, `settings/news-suite-package?playlistId=${playlistId}`)).status, 500);
    assert.equal((await call(eve, 'settings/news-suite-package', { colours: {}, playlistId })).status, 500);
    assert.equal(
      (await call(eve, `torvaconnect/values?token=${eve.render_token}&playlistId=${playlistId}`)).status,
      404,
    );
    for (const path of [...paths, 'add', 'duplicate']) {
      assert.equal((await call(eve, `playlist/${path}`, { ...pointed, playlistId })).status, 500, path);
    }
  }
  // Without a playlistId the statuses are not checked; the second snapshot tells whether anything
  // of ada's has moved.
  for (const path of [...paths, 'duplicate', 'delete-file', 'delete-empty-file']) {
    await call(eve, `playlist/${path}`, pointed);
  }
  assert.equal((await call(eve, `torvaconnect/play?token=${eve.render_token}`, { itemId: item.id })).status, 404);
  // The same file name gives eve no rows: names of files count within one account.
  assert.deepEqual((await ok(eve, 'playlist/load?file=Secret')).playlist, []);
  for (const action of ['test', 'data'])
    assert.equal((await call(eve, `api-sources/${sourceId}/${action}`)).status, 404);
  // call can send just GET and POST, so these go out through fetch.
  for (const [method, path] of [
    ['PUT', ''],
    ['PUT', '/config'],
    ['DELETE', ''],
  ]) {
    const body = JSON.stringify({ name: 'x', url: 'x', config: {} });
    const headers = { ...eve.headers, 'Content-Type': 'application/json' };
    const answer = await fetch(`${server.url}/api/api-sources/${sourceId}${path}`, { method: method!, headers, body });
    assert.equal(answer.status, 404);
  }
  assert.equal((await call(eve, 'playlist-scheduler/block', { ...block, id: blockId })).status, 404);

  assert.deepEqual(await look(), before);
  // The auth value given to the source must not come back in these readings, not even to its
  // owner.
  assert.ok(!JSON.stringify(before).includes('hidden'));
  await page.settled();
  // The one event is the press from settled itself, so none of eve's requests reached ada's page.
  assert.deepEqual(
    page.received.map(({ event }) => event),
    ['control:play'],
  );
});
