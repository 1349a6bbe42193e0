/*
 * Runs the open-rundown service on a test database, together with the real playlist and project
 * services, and compares the words on an account's desk with those in its saved rundowns. Rows
 * enter through the working playlist, the service is told of the change, and saving or opening
 * carries them into a file. The tests share one database, so each gets an account of its own.
 * Within a test, files, titles and turns build up, so the order of its steps matters.
 */
import assert from 'node:assert/strict';
import { tmpdir } from 'node:os';
import { after, beforeEach, test } from 'node:test';
import { openTestDatabase } from '../../../../tests/support/testDatabase.ts';
import { colourSchemes } from '../../../shared/graphicColours.ts';
import { SettingsRepository } from '../../repositories/settings/SettingsRepository.ts';
import { UserRepository } from '../../repositories/UserRepository.ts';
import { NewsSuitePackageService } from './NewsSuitePackageService.ts';
import { OpenRundownService } from './OpenRundownService.ts';
import { PlaylistService } from './PlaylistService.ts';
import { ProjectService } from './ProjectService.ts';

const { database, cleanUp } = openTestDatabase();
after(cleanUp);
const db = database.getDb();
const users = new UserRepository(database);
const working = new PlaylistService(db);
const saved = new ProjectService(db, tmpdir());
const open = new OpenRundownService(db, working, saved);

let user = 0;
beforeEach(() => {
  user = users.create({ email: `${crypto.randomUUID()}@example.com` }).id;
});

const wordsOn = (rows: Record<string, unknown>[]) => rows.map((row) => row.f0).join(' ');
const onDesk = () => wordsOn(working.getUserPlaylist(user));
const wordsIn = (file: string) => wordsOn(saved.loadPlaylist(user, file));
const files = () => saved.listPlaylists(user).filter((file) => file !== 'Default.json');
/**
 * Adding a row does not by itself mark the saved rundown as behind. Without changed() a later
 * save() could return early and leave the new row out of the file.
 */
const type = (f0: string) => {
  working.addItem(user, { f0 });
  open.changed(user);
};

test('the saved rundown follows the desk, palette included, and comes back whole', () => {
  type('one');
  open.saveAs(user, 'News', false);
  type('two');
  new NewsSuitePackageService(db).save(user, working.ensureDefaultPlaylist(user), colourSchemes.Signal);
  const rows = working.getUserPlaylist(user);
  // Opening saves before it empties the desk, so 'two' reaches News without waiting for the quiet
  // half second.
  open.open(user, null);
  assert.deepEqual([onDesk(), wordsIn('News')], ['', 'one two']);

  type('other');
  open.open(user, 'News.json');
  const withoutKeys = ({ itemId: _, ...row }: Record<string, unknown>) => row;
  assert.deepEqual(working.getUserPlaylist(user).map(withoutKeys), rows.map(withoutKeys));
  assert.deepEqual(working.getWorkingPalette(user), colourSchemes.Signal);
  assert.throws(() => open.open(user, 'Unknown'), { statusCode: 404 });
  assert.equal(onDesk(), 'one two');
});

test('a name is refused before anybody looks at its millions of letters, and whatever is kept can be opened', () => {
  const refused = { statusCode: 400, message: /at most 1000 letters/ };
  for (const length of [1001, 33_000_000]) {
    const name = '<'.repeat(length);
    assert.throws(() => open.saveAs(user, name, false), refused);
    assert.throws(() => saved.savePlaylist(user, `${name}.json`, []), refused);
    assert.throws(() => saved.loadPlaylist(user, name), refused);
  }
  // Both titles turn into the same plain letters, so the second would get ' 2' behind its 1000 and
  // is refused at 1002.
  open.saveAs(user, 'é'.repeat(1000), false);
  open.open(user, null);
  assert.throws(() => open.saveAs(user, 'è'.repeat(1000), false), refused, 'with its number');
  open.open(user, files()[0]!);
  assert.equal(open.desk(user).file, files()[0]);
});

test('a row plays as it stands on the desk, whatever its copies in saved rundowns say', () => {
  type('input 1');
  open.saveAs(user, 'Monday', false);
  open.open(user, null);
  open.open(user, 'Monday');
  const { id } = working.getUserPlaylist(user)[0]!;
  // Without changed() the copy in Monday keeps 'input 1', so the lookup by id has two different
  // texts to choose between.
  working.updateItem(user, id, { f0: 'input 4' });
  assert.equal(working.getItemById(user, id)?.f0, 'input 4');
  open.open(user, null);
  assert.ok(working.getItemById(user, id), 'rows of other rundowns are found too');
});

test('rundowns without a name are kept, however many of one minute', () => {
  const settings = new SettingsRepository(db);
  for (const word of ['first', 'second', 'third']) {
    // An older page may have called it like the working one.
    if (word === 'third') settings.set('user', user, 'open_rundown', '{ "file": "Default.json" }');
    type(word);
    open.open(user, null);
    // The second call meets an empty desk and must not keep a file for it.
    open.open(user, null);
  }
  assert.deepEqual(files().map(wordsIn).sort(), ['first', 'second', 'third']);
});

test('each title has a file of its own, and none is replaced unasked', () => {
  // Each case starts from what the earlier ones left. The second 'Café' finds its title on a file
  // that is not open, so it becomes 'Café 2', and since Caf_ 2.json belongs to 'Cafè', its file
  // gets one more number. The last case needs no permission because Caf_.json is already on the
  // desk.
  const cases = [
    ['Café', false, 'Caf_.json', 'Café'],
    ['Cafè', false, 'Caf_ 2.json', 'Cafè'],
    ['Café', false, 'Caf_ 2 2.json', 'Café 2'],
    ['Default', false, 'Default 2.json', 'Default 2'],
    ['../a.json', false, '.._a.json.json', '../a.json'],
    ['Café', true, 'Caf_.json', 'Café'],
    ['Café', false, 'Caf_.json', 'Café'],
  ] as const;
  for (const [title, replace, file, shown] of cases) {
    type(title);
    open.saveAs(user, title, replace);
    const { file: named, titles } = open.desk(user);
    assert.deepEqual([named, titles[file]], [file, shown]);
    assert.equal(wordsIn(file), onDesk());
  }
  // The third word was typed while Caf_ 2.json was still open, and saveAs saves that file before
  // it names another.
  assert.equal(wordsIn('Caf_ 2'), 'Café Cafè Café');
});

test('a late change reaches the rundown that it was made in', () => {
  const turn = () => String(open.desk(user).turn);
  const idOf = (name: string) => working.getUserPlaylists(user).find((rundown) => rundown.name === name)!.id;
  type('unnamed');
  const unnamed = turn();
  open.open(user, null);
  const empty = turn();
  open.add(user, 'News', []);
  open.open(user, 'News');
  const news = turn();
  assert.equal(open.rundownOfTurn(user, news), undefined);
  assert.equal(
    open.rundownOfTurn(user, unnamed),
    idOf(
      files()
        .find((file) => file !== 'News.json')!
        .slice(0, -5),
    ),
  );
  // That turn ended with an empty desk, so no file was kept for it and a late change has nowhere
  // to go.
  assert.throws(() => open.rundownOfTurn(user, empty), { statusCode: 409 });

  open.open(user, null);
  assert.equal(open.rundownOfTurn(user, news), idOf('News'));
  open.open(user, 'News');
  assert.equal(open.rundownOfTurn(user, news), undefined);
  open.saveAs(user, 'Evening', false);
  assert.equal(open.rundownOfTurn(user, turn()), undefined);

  // Each pass makes a turn and only 20 are remembered, so the turn of News drops out.
  for (let times = 0; times < 20; times += 1) open.open(user, times % 2 ? null : 'News');
  assert.throws(() => open.rundownOfTurn(user, news), { statusCode: 409 }, 'nobody remembers which one that was');
  for (const none of [undefined, 'null', turn()]) assert.equal(open.rundownOfTurn(user, none), undefined);
});

test('a text counts as lost when its place was taken by somebody who had seen another there', () => {
  type('Ada');
  const { id } = working.getUserPlaylist(user)[0]!;
  // The stored text is Ada. It is lost only if it differs from both the new text and the one that
  // was seen. An empty place loses nothing, and without typedOver there is nothing to compare.
  const cases = [
    [{ f0: 'Grace', typedOver: { f0: 'Guest' } }, { f0: 'Ada' }],
    [{ f0: 'Grace', typedOver: {} }, { f0: 'Ada' }],
    [{ f0: 'Grace', typedOver: { f0: 'Ada' } }, {}],
    [{ f0: 'Ada', typedOver: { f0: 'Guest' } }, {}],
    [{ f1: 'Grace', typedOver: { f1: '' } }, {}],
    [{ f0: 'Grace' }, {}],
  ] as const;
  for (const [change, lost] of cases) assert.deepEqual(open.unseenTexts(user, { id, ...change }), lost);
  const [row] = working.updateItem(user, id, cases[0][0]);
  assert.deepEqual([row!.f0, 'typedOver' in row!], ['Grace', false]);
});

test('rows from elsewhere touch the saved rundown that they name, and no other', () => {
  type('mine');
  open.saveAs(user, 'News', false);
  const rows = (f0: string) => [{ id: 1, f0 }];
  open.import(user, rows('theirs'), {}, '');
  type('more');
  open.save(user);
  assert.deepEqual([wordsIn('News'), open.desk(user).file], ['mine', null]);

  open.import(user, rows('late'), {}, 'Late Show');
  type('later');
  open.save(user);
  assert.deepEqual([wordsIn('Late Show'), wordsIn('News')], ['late later', 'mine']);
  // The rows are refused inside the transaction, so the desk keeps both its rows and its name.
  assert.throws(() => open.import(user, 'rows', {}, 'News'), /Invalid playlist format/);
  assert.deepEqual([onDesk(), open.desk(user).file], ['late later', 'Late Show.json']);

  // This write goes past the desk. If letGo() did not take the name off, the next save would copy
  // the desk's rows over 'newsroom'.
  saved.savePlaylist(user, 'Late Show', rows('newsroom'));
  assert.ok(open.letGo(user, 'Late Show.json'));
  type('desk');
  open.save(user);
  assert.deepEqual([wordsIn('Late Show'), onDesk()], ['newsroom', 'late later desk']);
});
