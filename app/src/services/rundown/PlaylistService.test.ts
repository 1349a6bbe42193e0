/*
 * Checks the playlist service on a real test database: how rows are stored and shown, who may
 * reach them, how groups are timed, and how whole rundowns are imported, ordered and limited. Most
 * tests change rows through the service and compare its answer with the expected list, while raw
 * SQL reads the stored form or sets up states that the service would not write itself. The
 * database is shared, and a new account before each test gives it an empty working rundown.
 * Expected lists are in rundown order, not in the order of the ids passed in.
 */
import assert from 'node:assert/strict';
import { after, beforeEach, describe, test } from 'node:test';
import { openTestDatabase } from '../../../../tests/support/testDatabase.ts';
import type { PlaylistItem } from '../../../shared/rundown.ts';
import { UserRepository } from '../../repositories/UserRepository.ts';
import { PlaylistService } from './PlaylistService.ts';

const { database, cleanUp } = openTestDatabase();
after(cleanUp);
const db = database.getDb();
const users = new UserRepository(database);
const rundowns = new PlaylistService(db);

let user = 0;
beforeEach(() => {
  user = users.create({ email: `${crypto.randomUUID()}@example.com` }).id;
});

type Request = Record<string, unknown>;
const add = (request: Request = {}, playlistId?: number) => rundowns.addItem(user, request, playlistId).item.id;
const addNamed = (...names: string[]) => names.map((f0) => add({ f0 }));
/**
 * The default is evaluated at each call, so without rows this reads the rundown afresh, including
 * whatever reading itself repairs.
 */
const shown = (key: string, rows = rundowns.getUserPlaylist(user)) => rows.map((row) => row[key]);
/**
 * Written straight into the table, as a named rundown of the current account beside its working
 * one. The row id may come back as a bigint, hence Number().
 */
const secondRundown = () => {
  const sql = 'INSERT INTO playlists (user_id, name) VALUES (?, ?)';
  return Number(db.prepare(sql).run(user, 'Evening').lastInsertRowid);
};
/**
 * Reads the row as it is in the table, so a test can tell the stored form from the one that pages
 * get.
 */
const stored = (itemId: number) =>
  db.prepare('SELECT * FROM playlist_items WHERE item_id = ?').get(itemId) as Record<string, unknown>;

describe('rows', () => {
  test('placements are stored in one form and shown as x,y,origin', () => {
    const quotes = '"'.repeat(500_000);
    // Each case holds what is sent, what is stored and what is shown. In a text each part falls
    // back by itself: '12px,8' keeps its 8 and takes 70 for the other. An object with only x falls
    // back whole, to 70,70. With left and bottom the origin is bottom-left, whatever was sent. An
    // origin that cannot be turned into text must not make reading fail.
    const cases: [unknown, string, string][] = [
      [' 100,200,top-left ', '100,200,top-left', '100,200,top-left'],
      [{ x: 10, y: 20 }, '{"x":10,"y":20}', '10,20,bottom-left'],
      [{ left: 5, bottom: 6, origin: 'top-left' }, '{"left":5,"bottom":6,"origin":"top-left"}', '5,6,bottom-left'],
      [undefined, '{"left":70,"bottom":70}', '70,70,bottom-left'],
      ['12px,8', '12px,8', '70,8,bottom-left'],
      [',8,top-left', ',8,top-left', '0,8,top-left'],
      ['70', '70', '70,70,bottom-left'],
      ['70,70,top-left"', '70,70,top-left"', '70,70,top-left'],
      [{ x: 10 }, '{"x":10}', '70,70,bottom-left'],
      [{ x: 1, y: 2, origin: { toString: 1 } }, '{"x":1,"y":2,"origin":{"toString":1}}', '1,2,bottom-left'],
      // Takes minutes where each of its quotes is a place to begin from.
      [`1,2,${quotes}x`, `1,2,${quotes}x`, `1,2,${quotes}x`],
    ];
    for (const [placement, kept, expected] of cases) {
      const { item } = rundowns.addItem(user, { placement });
      assert.equal(stored(item.id).placement, kept);
      assert.equal(item.placement, expected);
    }
  });

  test('reading mends older stored placements once and leaves none as none', () => {
    // Each case holds the stored text before reading, the text after it, and what is shown. The
    // third was encoded as JSON twice and has to be unwrapped twice.
    const cases: [string | null, string | null, string][] = [
      ['"100,200,top-left"', '100,200,top-left', '100,200,top-left'],
      ['{ "x": 1, "y": 2 }', '{"x":1,"y":2}', '1,2,bottom-left'],
      [JSON.stringify('{"x":1,"y":2}'), '{"x":1,"y":2}', '1,2,bottom-left'],
      [null, null, '70,70,bottom-left'],
    ];
    for (const [before, mended, expected] of cases) {
      const itemId = add();
      db.prepare('UPDATE playlist_items SET placement = ? WHERE item_id = ?').run(before, itemId);
      // This read does the mending, so it has to come before the look into the table below.
      assert.equal(shown('placement').at(-1), expected);
      assert.equal(stored(itemId).placement, mended);
    }
  });

  test('what a request leaves out takes its default, and the drawn id wins over a sent one', () => {
    const defaults = { template: 'lower-third.html', render_target: 1, duration: 5, fields: 'f0,f1', pool_id: null };
    // An empty template, a render target of 0 and an empty pool id count as left out. A duration
    // of null and an empty fields text are values of their own and are stored as they are.
    const cases: [Request, Request][] = [
      [{}, defaults],
      [{ template: '', renderTarget: 0, poolId: '' }, defaults],
      [
        { duration: null, renderTarget: '2', fields: '' },
        { duration: null, render_target: 2, fields: '' },
      ],
      [
        { renderTarget: 'both', duration: 2.5 },
        { render_target: 'both', duration: 2.5 },
      ],
    ];
    for (const [request, expected] of cases) {
      const itemId = add({ ...request, id: 7, itemId: 8, f0: 'Ada' });
      const row = stored(itemId);
      // Laying the expected values over the row must change nothing, which checks just the named
      // columns. The sent ids 7 and 8 must not end up in the data either.
      assert.deepEqual({ ...row, ...expected }, row);
      assert.equal(row.data, '{"f0":"Ada"}');
      assert.equal(shown('id').at(-1), itemId);
    }
  });

  test('a row is inserted beside another one, also where positions are missing', () => {
    const [a, b] = addNamed('a', 'b');
    // With no positions stored, the order has to come from elsewhere, and each insert must still
    // find its neighbour. The rows end up numbered from 0 without gaps.
    db.prepare('UPDATE playlist_items SET position = NULL').run();
    add({ f0: 'before a', insertAt: { targetId: a, position: 'before' } });
    add({ f0: 'after a', insertAt: { targetId: a } });
    add({ f0: 'last', insertAt: { targetId: b, position: 'after' } });
    // A target that is not in this rundown does not fail the request; the row goes to the end.
    add({ f0: 'appended', insertAt: { targetId: 1 } });
    assert.deepEqual(shown('f0'), ['before a', 'a', 'after a', 'b', 'last', 'appended']);
    assert.deepEqual(shown('position'), [0, 1, 2, 3, 4, 5]);
  });

  test('an update changes what it names and nothing else', () => {
    const itemId = add({ f0: 'Ada', f1: 'Countess', bucketId: 'g', poolId: 9 });
    // The time is set to 0 so that any write would show. A request with nothing but ids must not
    // touch the row.
    db.prepare('UPDATE playlist_items SET updated_at = 0').run();
    rundowns.updateItem(user, itemId, { id: itemId, playlistId: 0 });
    assert.equal(stored(itemId).updated_at, 0);

    // Null does not clear everything: the template stays filled and the pool stays 9. Only
    // bucketId takes null as a release, and the start offset then goes back to 0.
    const [row] = rundowns.updateItem(user, itemId, { f0: 'Grace', duration: 9, template: null, poolId: null });
    assert.deepEqual([row?.f0, row?.f1, row?.duration, row?.template], ['Grace', 'Countess', 9, 'lower-third.html']);
    assert.equal(row?.poolId, 9);
    const [released] = rundowns.updateItem(user, itemId, { bucketId: null });
    assert.deepEqual([released?.bucketId, released?.startOffset], [null, 0]);
  });

  test('the standard logo of a rundown reaches every row that shows it', () => {
    const white = {
      standardLogoWhiteConnectionId: 3,
      standardLogoWhitePath: '/logo.png',
      standardLogoWhiteName: 'Logo',
    };
    const rgb = { standardLogoRgbConnectionId: 3, standardLogoRgbPath: '/rgb.png' };
    add({ template: 'Start/Start.html', ...white });
    // This row is added without a logo and takes the one that the Start row already has, in its
    // stored data and not just in the answer.
    const end = add({ template: 'end/End.html' });
    assert.equal(JSON.parse(String(stored(end).data)).standardLogoWhitePath, '/logo.png');
    const other = add({ template: 'lower-third.html' });

    rundowns.updateItem(user, end, rgb);
    const [start] = rundowns.getUserPlaylist(user);
    // The update named no media id, so the other row gets an empty one along with the path.
    assert.deepEqual([start?.standardLogoRgbPath, start?.standardLogoRgbMediaId], ['/rgb.png', '']);
    assert.equal(JSON.parse(String(stored(start!.id).data)).standardLogoRgbPath, '/rgb.png');
    // The lower third was added while a logo was set and was there during the update, yet its data
    // stays empty.
    assert.equal(stored(other).data, '{}');
  });
});

describe('whose rows', () => {
  test('nobody reaches rows of another rundown or account, whatever id they guess', () => {
    const itemId = add({ f0: 'mine', bucketId: 'g' });
    const mine = rundowns.getUserPlaylist(user);
    const evening = secondRundown();
    const stranger = users.create({ email: `${crypto.randomUUID()}@example.com` }).id;
    // Each attempt is made three ways: by a stranger in their own rundown, by a stranger who names
    // this account's second rundown, and by the owner in the wrong rundown. An id alone must never
    // be enough.
    const attempts: [string, (userId: number, playlistId?: number) => unknown][] = [
      ['update', (by, playlistId) => rundowns.updateItem(by, itemId, { f0: 'x' }, playlistId)],
      ['delete', (by, playlistId) => rundowns.deleteItem(by, itemId, playlistId)],
      ['duplicate', (by, playlistId) => rundowns.duplicateItem(by, itemId, itemId, playlistId)],
      ['pool', (by, playlistId) => rundowns.createOrJoinPool(by, itemId, itemId, playlistId)],
      ['length', (by, playlistId) => rundowns.updateBucketDuration(by, 'g', 1, playlistId)],
      ['name', (by, playlistId) => rundowns.updateBucketMeta(by, 'g', { name: 'x' }, playlistId)],
    ];
    for (const [name, attempt] of attempts) {
      assert.throws(() => attempt(stranger), /: (Item not found|Bucket not found or empty)$/, name);
      assert.throws(() => attempt(stranger, evening), /Playlist not found or access denied/, name);
      assert.throws(() => attempt(user, evening), /not found/, name);
    }
    // These three calls do not throw for ids they cannot find, so only the comparison with the
    // earlier snapshot shows that they changed nothing.
    rundowns.coupleItems(stranger, [itemId], 'stolen');
    rundowns.uncoupleItems(stranger, 'g');
    rundowns.reorderPlaylist(stranger, [itemId]);
    assert.throws(() => rundowns.getPlaylistById(stranger, evening), /access denied/);
    assert.equal(rundowns.getItemById(stranger, itemId), null);
    assert.deepEqual(rundowns.getUserPlaylist(user), mine);
  });

  test('the working rundown is made once and listed beside the saved ones', () => {
    secondRundown();
    assert.deepEqual(rundowns.getUserPlaylist(user), []);
    assert.equal(rundowns.ensureDefaultPlaylist(user), rundowns.ensureDefaultPlaylist(user));
    // The helper is typed for rows but reads only the one key, so the cast lets it list rundown
    // names too.
    assert.deepEqual(shown('name', rundowns.getUserPlaylists(user) as unknown as PlaylistItem[]), [
      'Default',
      'Evening',
    ]);
  });

  test('an item id that an import brought twice still names one row', () => {
    rundowns.importPlaylist(user, [
      { id: 5, f0: 'first' },
      { id: 5, f0: 'second' },
    ]);
    // Both rows arrived with id 5. It goes on naming the first, so the delete below takes that one
    // and leaves 'second'.
    rundowns.updateItem(user, 5, { f1: 'changed' });
    assert.deepEqual(shown('f0'), ['first', 'second']);
    assert.deepEqual(shown('f0', rundowns.deleteItem(user, 5)), ['second']);
  });
});

describe('timeline groups', () => {
  const offsets = (rows = rundowns.getUserPlaylist(user)) => shown('startOffset', rows);

  test('graphics follow each other with room for their way in and out', () => {
    const info = add({ template: '__info__', duration: 5 });
    const held = add({ duration: 0 });
    const [a, b] = [add(), add()];
    // The graphics are laid out in the order given, a, info, held, b, but answered in rundown
    // order. a starts at 0 and lasts 5, and with 4 for its way in and out info starts at 9. info
    // adds only its own 5, so held starts at 14, and as held has no length, b starts at 14 too.
    // The minimum of 30 does not move graphics.
    const rows = rundowns.coupleItems(user, [a, info, held, b], 'g', undefined, { minimumStartOffset: 30 });
    assert.deepEqual(offsets(rows), [9, 14, 0, 14]);
    assert.ok(rows.every((row) => !('bucketDuration' in row)));
  });

  test('a joining graphic stands behind the group, takes its name and length, and never shortens it', () => {
    const first = add({ bucketId: 'g' });
    rundowns.updateItem(user, first, { startOffset: 2 });
    rundowns.updateBucketDuration(user, 'g', 10);
    rundowns.updateBucketMeta(user, 'g', { name: ' Opening ', collapsed: 1 });
    // The sent offset of 99 is ignored: the group's graphic starts at 2 and lasts 5, and 4 more
    // makes 11. The group's length of 10 stays, since 3 and 4 are less.
    const [, short] = rundowns.addItem(user, { duration: 3, bucketId: 'g', startOffset: 99 }).playlist;
    assert.deepEqual([short?.startOffset, short?.bucketDuration], [11, 10]);
    assert.deepEqual([short?.bucketName, short?.bucketCollapsed], ['Opening', true]);

    const { playlist } = rundowns.addItem(user, { duration: 20, bucketId: 'g' });
    // The new graphic needs 20 and 4, more than the 10 so far, so all three rows get 24.
    assert.deepEqual(shown('bucketDuration', playlist), [24, 24, 24]);

    add({ bucketId: 'plain' });
    // Moving to another group drops the old group's name and places the row behind what is there:
    // 5 and 4 make 9.
    const moved = rundowns.coupleItems(user, [first], 'plain')[0];
    assert.deepEqual([moved?.startOffset, moved && 'bucketName' in moved], [9, false]);
    // A name of nothing but spaces removes the name instead of storing a blank one.
    assert.ok(!('bucketName' in rundowns.updateBucketMeta(user, 'g', { name: ' ' })[1]!));
  });

  test('clips overlap unless sound is among them', () => {
    const clip = (duration: number, more: Request = {}) => add({ template: '__tricaster__', duration, ...more });
    const group = (bucketId: string, more: Request) => {
      const first = clip(10, { tricasterDuration: 12, ...more });
      rundowns.coupleItems(user, [first], bucketId);
      rundowns.updateBucketDuration(user, bucketId, 40);
      // The answer is the whole rundown, which also holds the other group by the second call, so
      // the rows are filtered.
      return rundowns.coupleItems(user, [clip(8), clip(8)], bucketId).filter((row) => row.bucketId === bucketId);
    };
    const video = group('video', {});
    // Each clip starts 0.75 before the one ahead of it ends: 10 less 0.75 is 9.25, and 9.25 plus 8
    // less 0.75 is 16.5.
    assert.deepEqual(offsets(video), [0, 9.25, 16.5]);
    // The length of 40 was set while the group held one clip; coupling more clips drops it.
    assert.ok(video.every((row) => row.bucketType === 'video' && !('bucketDuration' in row)));
    // The source lasts 12 and the row plays 10, so 2 are trimmed from the end.
    assert.deepEqual([video[0]?.videoOriginalDuration, video[0]?.videoTrimStart, video[0]?.videoTrimEnd], [12, 0, 2]);

    // One sound file makes the whole group audio, and its ending is recognised despite capitals
    // and a trailing space. Without overlap the starts are 0, 10 and 18.
    const sound = group('sound', { tricasterPath: '/Music/Intro.WAV ' });
    assert.deepEqual(offsets(sound), [0, 10, 18]);
    assert.ok(sound.every((row) => row.bucketType === 'audio'));

    // By the overlap rule the clip would start at 23.75, since the last one runs from 16.5 for 8.
    // The floor lifts it to 30.
    const late = rundowns.addItem(user, { template: '__tricaster__', bucketId: 'video', bucketStartFloor: 30 });
    assert.equal(late.item.startOffset, 30);
  });

  test('clips stand in the given order when it names them all, else in rundown order', () => {
    const [a, b, c] = [8, 0.5, 8].map((duration) => add({ template: '__tricaster__', duration }));
    // c starts at 0 and b at 7.25. b lasts only 0.5, so the full overlap would put a before it; a
    // starts 0.05 after b instead, at 7.3.
    assert.deepEqual(offsets(rundowns.coupleItems(user, [c, b, a], 'all')), [7.3, 7.25, 0]);
    rundowns.uncoupleItems(user, 'all');
    rundowns.coupleItems(user, [a], 'some');
    // The group already holds a, which the list leaves out, so the given order is dropped and the
    // clips run a, b, c.
    assert.deepEqual(offsets(rundowns.coupleItems(user, [c, b], 'some')), [0, 7.25, 7.3]);
  });

  test('released rows stand below what remains of the group', () => {
    const [, a, b, c] = addNamed('x', 'a', 'b', 'c', 'y');
    rundowns.coupleItems(user, [a, b, c], 'g');
    // An id may come as text, an unknown one is skipped, and one named twice counts once. b leaves
    // the group and moves below c, which is still in it.
    assert.deepEqual(shown('f0', rundowns.uncoupleItems(user, 'g', undefined, [String(b), 'z', b])), [...'xacby']);
    const alone = rundowns.uncoupleItems(user, 'g');
    assert.deepEqual(shown('bucketId', alone), [null, null, null, null, null]);
    assert.deepEqual(shown('position', alone), [0, 1, 2, 3, 4]);
  });

  test('a reference group keeps its offsets, and comes whole or not at all', () => {
    const row = { template: 'a.html', duration: 3, startOffset: 1.5, f0: 'x' };
    // The second row starts earlier than the first, and both offsets are kept instead of being
    // laid out one behind the other.
    const { playlist, bucketId } = rundowns.addReferenceBucket(user, [row, { ...row, startOffset: 0 }]);
    assert.match(bucketId, /^reference-[0-9a-f-]{36}$/);
    assert.deepEqual(offsets(playlist), [1.5, 0]);
    assert.deepEqual(shown('bucketId', playlist), [bucketId, bucketId]);

    for (const rows of [[], 'x', Array(102).fill(row)]) {
      assert.throws(() => rundowns.addReferenceBucket(user, rows), /Invalid reference bucket\./);
    }
    // An offset sent as text is refused, not converted. The first row of each attempt is valid, so
    // the count below shows that it was not left behind.
    for (const wrong of [{ ...row, startOffset: '3' }, { ...row, duration: -1 }, null]) {
      assert.throws(() => rundowns.addReferenceBucket(user, [row, wrong]), /Invalid reference timing\./);
    }
    assert.equal(rundowns.getUserPlaylist(user).length, 2);
  });
});

describe('whole rundowns', () => {
  test('an import brings back what the API answered', () => {
    const [a, b] = addNamed('a', 'b', 'c');
    rundowns.coupleItems(user, [a, b], 'g');
    rundowns.createOrJoinPool(user, a, b);
    const before = rundowns.getUserPlaylist(user);
    const after = rundowns.importPlaylist(user, before);
    // The data is left out because an import also stores the row's own fields in it, such as the
    // position checked below. Ids are compared, so the pool still names its row.
    const comparable = ({ data: _, ...row }: PlaylistItem) => row;
    assert.deepEqual(after.map(comparable), before.map(comparable));
    assert.equal(JSON.parse(after[0]!.data!).position, 0);
  });

  test('whatever stands in the data of a row written by hand, pages can read it', () => {
    const data = { f0: 'Ada', template: 5, placement: { x: 1, y: 2 } };
    const [row] = rundowns.importPlaylist(user, [{ id: 1, data }]);
    assert.deepEqual([row!.f0, row!.template, row!.placement], ['Ada', '5', '1,2,bottom-left']);
    // Capitals are accepted, while 3 and a missing target become 1. All four rows bring the same
    // id and must leave with different ones.
    const targets = ['Both', 2, 3, undefined].map((renderTarget) => ({ id: 1, renderTarget }));
    const rows = rundowns.importPlaylist(user, targets);
    assert.deepEqual(
      rows.map(({ renderTarget }) => renderTarget),
      ['both', 2, 1, 1],
    );
    assert.equal(new Set(rows.map(({ id }) => id)).size, 4);
  });

  test('a failing import leaves the rundown as it was', () => {
    addNamed('a', 'b');
    // The cases fail at different points: the list itself, the palette, and a second row after a
    // valid first one. None may leave the old rows deleted or new ones behind.
    const cases: [unknown, unknown, RegExp][] = [
      ['rows', undefined, /Invalid playlist format/],
      [[{ id: 1 }], { ground: 'blue' }, /ground/],
      [[{ id: 1 }, { f0: 'no id' }], undefined, /valid id/],
      [[{ id: 1 }, { id: 2, duration: {} }], undefined, /duration/],
    ];
    for (const [rows, palette, message] of cases) {
      assert.throws(() => rundowns.importPlaylist(user, rows, palette), message);
    }
    assert.deepEqual(shown('f0'), ['a', 'b']);
  });

  test('a partial order is merged with the rows it leaves out', () => {
    const [a, b, c, d] = addNamed('a', 'b', 'c', 'd');
    // The rows left out, a and b, keep their ranks 0 and 1, and d and c are sorted in among them.
    // The unknown id is skipped.
    assert.deepEqual(shown('f0', rundowns.reorderPlaylist(user, [d, 'unknown', c])), ['a', 'd', 'b', 'c']);
    // a is named first and last, and the last mention counts. The id given as text still finds d.
    assert.deepEqual(shown('f0', rundowns.reorderPlaylist(user, [a, c, b, String(d), a])), ['c', 'b', 'd', 'a']);
  });

  test('pools grow from the row that was dropped onto', () => {
    const [a, b, c] = addNamed('a', 'b', 'c');
    assert.equal(rundowns.createOrJoinPool(user, a, b).poolId, b);
    // c is dropped onto a, which is already in a pool, so it joins that pool under b's id and does
    // not start one under a's.
    assert.deepEqual(shown('poolId', rundowns.createOrJoinPool(user, c, a).playlist), [b, b, b]);
  });

  test('a copy stands where it is asked to and prefers what the controller shows', () => {
    const [a, b] = addNamed('a', 'b');
    rundowns.coupleItems(user, [b], 'g');
    const snapshot = { data: { f0: 'copy' }, duration: null, renderTarget: 3, placement: { x: 1, y: 2 } };
    // The copy goes before a although its source is b. The snapshot supplies text, placement and
    // duration, null becoming 0; its target 3 is not usable and becomes 1, and the group comes
    // from the source row.
    const { item, itemId } = rundowns.duplicateItem(user, b, undefined, undefined, a, snapshot);
    assert.deepEqual([item.id, item.placement, item.duration], [itemId, '1,2,bottom-left', 0]);
    assert.deepEqual([item.renderTarget, item.bucketId, JSON.parse(item.data!).startOffset], [1, 'g', 0]);
    rundowns.duplicateItem(user, a, a);
    // An unknown target puts the copy at the end, while the call above puts it right behind a.
    rundowns.duplicateItem(user, a, 12345);
    assert.deepEqual(shown('f0'), ['copy', 'a', 'a', 'b', 'a']);
  });
});

test('a full rundown takes no more rows, and can be changed', () => {
  const rows = Array.from({ length: 2000 }, (_, id) => ({ id: id + 1, f0: 'a' }));
  rundowns.importPlaylist(user, rows);
  assert.throws(() => rundowns.addItem(user, { f0: 'b' }), { statusCode: 413 });
  assert.throws(() => rundowns.duplicateItem(user, 1), { statusCode: 413 });
  // One deleted row makes room for exactly one copy, which brings the count back to 2000.
  rundowns.deleteItem(user, 2);
  assert.equal(rundowns.duplicateItem(user, 1).playlist.length, 2000);
});

test('on the hosted service a rundown grows to a limit, and a larger one can shrink', () => {
  const photo = 'x'.repeat(6_000_000);
  const { item } = rundowns.addItem(user, { f0: photo });
  // The size counts wherever the text is put, so a second photo is refused in a column as well as
  // in the data.
  for (const place of ['f0', 'template', 'fields', 'bucketId'])
    assert.throws(() => rundowns.addItem(user, { [place]: photo }), { statusCode: 413 });
  assert.throws(() => rundowns.addItem(user, { f0: Array(100_000).fill(1) }), { statusCode: 413 });
  assert.equal(rundowns.getUserPlaylist(user).length, 1);
  // Written past the service, so the row is already over the limit. One letter less is accepted
  // though still too large, and adding that letter again is refused.
  db.prepare('UPDATE playlist_items SET data = ? WHERE item_id = ?').run(
    JSON.stringify({ f0: photo + photo }),
    item.id,
  );
  rundowns.updateItem(user, item.id, { f0: photo + photo.slice(1) });
  assert.throws(() => rundowns.updateItem(user, item.id, { f0: photo + photo }), { statusCode: 413 });
});
