/*
 * Runs DatabaseService on real SQLite files in one temporary folder: schema, damage, backups,
 * administrators, teams, desktop folders and writes from a second connection. The tests share the
 * variable open, which holds one service at a time; start closes the previous one before it opens
 * the next, so calling start again with the same name acts as a restart of the server. Tests use
 * file names of their own, and those that set environment variables register their removal.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { after, afterEach, test } from 'node:test';
import { setTimeout } from 'node:timers/promises';
import { compareSync } from 'bcrypt';
import { config } from '../config/index.ts';
import type { Connection } from './connection.ts';
import { DatabaseService } from './DatabaseService.ts';
import { initializeDesktopDirectories } from './desktopFolders.ts';
import { GUEST_USER_ID, writeForUser } from './guestRows.ts';
import { openSecondConnection } from './openSecondConnection.ts';

const folder = mkdtempSync(join(tmpdir(), 'torva-database-'));
after(() => rmSync(folder, { recursive: true, force: true }));

let open: DatabaseService | undefined;
// The hook returns the promise of close, so the runner also waits for the end of a log thread.
afterEach(() => open?.close());

/**
 * close needs no await here, because it closes the connection before its first await. The variable
 * is set before initialize runs, so after a failed start a test can still ask the service for its
 * state.
 */
function start(name: string) {
  open?.close();
  open = new DatabaseService(join(folder, name));
  open.initialize();
  return open.getDb();
}

test('a fresh file in a new folder has every table and waits for locks; deletions reach what depends on them', () => {
  const db = start('some/new/folder/database.sqlite');
  const tables = "SELECT count(*) FROM sqlite_master WHERE type = 'table' AND name NOT LIKE 'sqlite_%'";
  // Names with sqlite_ belong to SQLite itself and do not count. A table added to the schema
  // changes this number.
  assert.equal(db.prepare(tables).pluck().get(), 32);
  assert.equal(db.pragma('journal_mode', { simple: true }), 'wal');
  assert.equal(db.pragma('busy_timeout', { simple: true }), 5000);

  db.exec(`
    INSERT INTO teams (id, name) VALUES (1, 'Studio');
    INSERT INTO users (id, email, active_team_id) VALUES (1, 'ann@example.com', 1), (2, 'bo@example.com', 1);
    INSERT INTO team_members (team_id, user_id, role) VALUES (1, 1, 'owner'), (1, 2, 'member');
    INSERT INTO playlists (id, user_id, name) VALUES (1, 2, 'Rundown');
    INSERT INTO playlist_items (playlist_id, item_id, render_target) VALUES (1, 1, 'both'), (1, 2, 2);
    INSERT INTO playlist_hour_schedules (user_id, date_key, slot, playlist_json, updated_by) VALUES (1, '2024-05-01', 0, '[]', 2);
    INSERT INTO mail_accounts (id, name, email, smtp_host, smtp_user, smtp_password_encrypted, created_by)
      VALUES (1, 'Desk', 'desk@example.com', 'localhost', '', '', 2);
    INSERT INTO mail_campaigns (account_id, name, subject, html_body) VALUES (1, 'News', '', '');`);
  // The column keeps text and numbers apart: 'both' comes back as a string and 2 as a number.
  assert.deepEqual(db.prepare('SELECT render_target FROM playlist_items ORDER BY id').pluck().all(), ['both', 2]);
  // The campaign still refers to the account, and that reference refuses the deletion instead of
  // passing it on.
  assert.throws(() => db.exec('DELETE FROM mail_accounts'), /FOREIGN KEY/);
  // Team 1 takes both memberships with it and leaves user 1 without an active team. User 2 takes
  // the playlist and its two items along, while the schedule and the mail account stay and only
  // lose their reference to that user.
  db.exec('DELETE FROM teams WHERE id = 1; DELETE FROM users WHERE id = 2');
  const left =
    db.prepare(`SELECT (SELECT count(*) FROM team_members) AS members, (SELECT count(*) FROM playlist_items) AS items,
    (SELECT active_team_id FROM users) AS team, (SELECT updated_by FROM playlist_hour_schedules) AS editor,
    (SELECT created_by FROM mail_accounts) AS creator`);
  assert.deepEqual({ ...(left.get() as object) }, { members: 0, items: 0, team: null, editor: null, creator: null });
});

test('whoever deletes an account or a team waits for no walk through thousands of mails and clips', () => {
  const db = start('long.sqlite');
  const long = ['mail_messages', 'media_catalog_items', 'media_catalog_shared_items', 'tricaster_media_library_items'];
  for (const table of long) {
    const keys = db.pragma(`foreign_key_list(${table})`) as { table: string; from: string }[];
    // Each key names the table it points to and, in from, the column that holds the reference.
    // Deleting a user or team makes SQLite look up rows by that column.
    for (const { from } of keys.filter(({ table }) => ['users', 'teams'].includes(table))) {
      const [step] = db.prepare(`EXPLAIN QUERY PLAN DELETE FROM ${table} WHERE ${from} = ?`).all(1) as {
        detail: string;
      }[];
      // SEARCH means that SQLite goes to the rows by a key or an index; without one the plan would
      // say SCAN and read the whole table. The statement is only explained, so no rows are needed.
      assert.match(step!.detail, /^SEARCH/, `${table}.${from}`);
    }
  }
});

test('the connection exists from initialize to close', () => {
  const database = new DatabaseService(join(folder, 'life.sqlite'));
  assert.throws(() => database.getDb(), { message: 'Database not initialized' });
  database.initialize();
  database.close();
  // The second call finds no connection and has nothing left to do.
  database.close();
  assert.throws(() => database.getDb(), { message: 'Database not initialized' });
});

test('a file that is no database fails the start and stays as it is', () => {
  // 2400 characters, well over the 100 bytes of an SQLite header, so the header that SQLite reads
  // is plain text.
  const text = 'Minutes of the meeting. '.repeat(100);
  writeFileSync(join(folder, 'minutes.txt'), text);
  assert.throws(() => start('minutes.txt'), { code: 'SQLITE_NOTADB', message: /minutes\.txt.*backup/ });
  assert.throws(() => open?.getDb(), { message: 'Database not initialized' });
  assert.equal(readFileSync(join(folder, 'minutes.txt'), 'utf8'), text);
  // The name '.' leads to the folder itself, which cannot be opened as a database file.
  assert.throws(() => start('.'), { code: 'SQLITE_CANTOPEN', message: new RegExp(`can't write .* ${folder}`) });
});

/** A rundown that fills many pages, one that a guest made, and an account in a team. */
function fill(db: Connection): void {
  db.exec(`INSERT INTO teams (id, name) VALUES (1, 'Studio');
    INSERT INTO users (id, email, active_team_id) VALUES (7, 'ann@example.com', 1);
    INSERT INTO playlists (id, user_id, name) VALUES (1, 7, 'Evening');
    INSERT INTO template_buckets (name) VALUES ('Bucket');`);
  // The rows above include no user 0 and foreign keys are on, so this insert goes through
  // writeForUser.
  writeForUser(db, GUEST_USER_ID, () => db.exec("INSERT INTO playlists (id, user_id, name) VALUES (2, 0, 'Guests')"));
  const add = db.prepare('INSERT INTO playlist_items (playlist_id, item_id, data) VALUES (1, ?, ?)');
  const addAll = () => {
    // Every hundredth row has 9000 dots, more than two pages of 4096 bytes, so it spills into
    // further pages. The others have 100 dots, and dozens of them share a page.
    for (let row = 1; row <= ROWS; row += 1) add.run(row, `row ${row} ${'.'.repeat(row % 100 === 0 ? 9000 : 100)}`);
  };
  // One transaction for all rows; otherwise each of the 10,000 inserts would be a commit of its
  // own.
  db.transaction(addAll)();
}
const ROWS = 10_000;

/** A line to read: which rows of the long rundown are there, and which rundowns. */
function contentOf(db: Connection) {
  const rows = db.prepare<[], number>('SELECT item_id FROM playlist_items ORDER BY id').pluck().all();
  const names = db.prepare('SELECT name FROM playlists').pluck().all();
  // If no row is left, first and last are undefined and lost equals ROWS.
  return { first: rows[0], last: rows.at(-1), lost: ROWS - rows.length, names };
}

test('what can be read of a damaged file goes on in a new one, where there is no administrator', () => {
  after(() => delete process.env.TORVA_OWN_SERVICE);
  // Has to be set before a damaged file is opened: initialize goes on to rescue only if
  // hasNoAdministrator agrees, and throws otherwise.
  process.env.TORVA_OWN_SERVICE = 'true';
  fill(start('whole.sqlite'));
  // Closing moves the log into the database file, so the bytes read next hold all the rows.
  open!.close();
  const whole = readFileSync(join(folder, 'whole.sqlite'));
  // Fills the whole page around a position with x. Position 10000 lies 1808 bytes into its page,
  // so bytes 8192 to 12287 are overwritten. Buffer.from copies, which keeps whole intact for the
  // next case.
  const overwritten = (at: number) => Buffer.from(whole).fill('x', at - (at % 4096), at - (at % 4096) + 4096);
  const pageWith = (text: string) => overwritten(whole.indexOf(text));
  const damage = (bytes: Buffer) => {
    // The previous case must be closed first, or its connection and log would meet the new bytes.
    open?.close();
    writeFileSync(join(folder, 'damaged.sqlite'), bytes);
  };
  const mend = (bytes: Buffer) => {
    damage(bytes);
    const db = start('damaged.sqlite');
    // The part of the title after the colon says what was lost; it is undefined if nothing had to
    // be mended.
    return { db, ...contentOf(db), says: open!.trouble?.title.split(': ')[1] };
  };

  const cut = mend(whole.subarray(0, whole.length / 2));
  assert.deepEqual([cut.first, cut.names], [1, ['Evening', 'Guests']]);
  // Half the file is gone, so some rows must be missing, but fewer than 6000 of the 10,000.
  assert.ok(cut.lost > 0 && cut.lost < ROWS * 0.6, `${cut.lost} rows are lost`);
  assert.match(cut.says!, /^parts of its .*rundowns.* are missing$/);
  const { message } = open!.trouble!;
  // The path is taken from the message, up to its final full stop. The file kept there must equal
  // the damaged one byte for byte.
  assert.deepEqual(readFileSync(/kept as (.+)\.$/.exec(message)![1]!), whole.subarray(0, whole.length / 2));

  // The first page holds the file header and the root of the schema; without it not even the names
  // of the rundowns are found.
  const begun = mend(overwritten(0));
  assert.deepEqual([begun.lost, begun.names, begun.says], [ROWS, [], 'nothing of it could be read']);

  damage(pageWith('row 5678 '));
  // The start itself succeeds, and the damage shows only when the rows are read. That error marks
  // the file, which is why trouble then asks for a new start.
  assert.throws(() => contentOf(start('damaged.sqlite')), { code: 'SQLITE_CORRUPT' });
  assert.match(open!.trouble!.title, /start Torva again/);
  // The mark makes this start look closer, and it ends in a rescue.
  const middle = contentOf(start('damaged.sqlite'));
  assert.deepEqual([middle.first, middle.last, middle.names], [1, ROWS, ['Evening', 'Guests']]);
  // A short row has at least 109 characters, so a page of 4096 bytes holds at most 37 of them.
  assert.ok(middle.lost > 0 && middle.lost < 50, `${middle.lost} rows are lost`);
  // The mending start removed the mark, and its message belonged to that service object, so a
  // further start has nothing to report.
  start('damaged.sqlite');
  assert.equal(open!.trouble, null);

  // With Ann's row gone, her rundown and its 10,000 items have no owner and are left out. The
  // rundown of the guests does not depend on her.
  const orphans = mend(pageWith('ann@example.com'));
  assert.deepEqual([orphans.lost, orphans.names], [ROWS, ['Guests']], 'nothing is left whose owner is gone');
});

test('a backup counts that was put in the place of a database which ended without order', () => {
  const path = join(folder, 'restored.sqlite');
  fill(start('restored.sqlite'));
  open!.close();
  const backup = readFileSync(path);
  const db = start('restored.sqlite');
  db.exec('DELETE FROM playlist_items; VACUUM');
  // Empties the log into the file, so that the log read below holds just what comes after: the
  // insert of 'Late'.
  db.pragma('wal_checkpoint(TRUNCATE)');
  db.exec("INSERT INTO playlists (id, user_id, name) VALUES (3, 7, 'Late')");
  // Read while the connection is open, because closing empties the log and removes it.
  const log = readFileSync(`${path}-wal`);
  open!.close();
  writeFileSync(path, backup);
  // Now the backup lies beside a log that was written for another state of the database. Were
  // SQLite to apply it, pages of the emptied file would land among those of the backup.
  writeFileSync(`${path}-wal`, log);
  // Makes the log older than the database file beside it.
  utimesSync(`${path}-wal`, 0, 0);
  // Neither the deletion nor 'Late' may show: the content is that of the backup alone.
  assert.deepEqual(contentOf(start('restored.sqlite')), {
    first: 1,
    last: ROWS,
    lost: 0,
    names: ['Evening', 'Guests'],
  });
});

test('the first administrator comes from the settings, once, and has a token and a team at once', () => {
  after(() => {
    delete process.env.ADMIN_EMAIL;
    delete process.env.ADMIN_PASSWORD;
  });
  start('admin.sqlite').exec("INSERT INTO users (email, name) VALUES ('Ann@example.com', 'Ann')");
  const refused = [
    ['ann@example', 'correct horse', 'ADMIN_EMAIL must contain a valid email address'],
    ['boss@example.com', 'elevenchars', 'ADMIN_PASSWORD must be at least 12 characters'],
    ['ANN@example.com', 'twelve chars', 'ADMIN_EMAIL already belongs to a non-admin user'],
  ] as const;
  for (const [email, password, message] of refused) {
    Object.assign(process.env, { ADMIN_EMAIL: email, ADMIN_PASSWORD: password });
    assert.throws(() => start('admin.sqlite'), { message });
  }

  Object.assign(process.env, { ADMIN_EMAIL: ' Boss@Example.com ', ADMIN_PASSWORD: 'twelve chars' });
  const admin = 'SELECT email, name, password_hash, render_token, active_team_id FROM users WHERE is_admin = 1';
  // The address is stored trimmed and in lower case. Token and team are there after a single start
  // because createTables creates the administrator before it fills in tokens and teams.
  const created = start('admin.sqlite').prepare<[], Record<string, string>>(admin).all();
  assert.deepEqual(
    created.map(({ email, name }) => [email, name]),
    [['boss@example.com', 'Admin']],
  );
  assert.match(created[0]!.render_token!, /^[0-9a-f]{32}$/);
  assert.ok(created[0]!.active_team_id);
  assert.ok(compareSync('twelve chars', created[0]!.password_hash!));

  // The password from before is still set, so this is a valid pair, yet the existing administrator
  // keeps it from creating a second one.
  Object.assign(process.env, { ADMIN_EMAIL: 'other@example.com' });
  const later = start('admin.sqlite').prepare<[], Record<string, string>>(admin).all();
  assert.deepEqual(
    later.map((row) => row.email),
    ['boss@example.com'],
  );
});

test('a start gives members of a deleted team back what they entered last, and a new team to who has none', () => {
  const db = start('teams.sqlite');
  // Ann loses her active team 4 and has entered 1 and 2, but not 3. Bo's active team 5 exists
  // without him as a member, and he never entered team 3. Cy is a member of his active team.
  db.exec(`INSERT INTO teams (id, name) VALUES (1, 'Own'), (2, 'Entered'), (3, 'Put in'), (4, 'Deleted'), (5, 'Removed');
    INSERT INTO users (id, email, active_team_id) VALUES (1, 'ann@example.com', 4), (2, 'bo@example.com', 5), (3, 'cy@example.com', 1);
    INSERT INTO team_members (team_id, user_id, role, entered) VALUES (1, 1, 'owner', 1), (2, 1, 'member', 1),
      (3, 1, 'member', 0), (3, 2, 'member', 0), (1, 3, 'member', 1), (2, 3, 'member', 1);
    DELETE FROM teams WHERE id = 4`);
  const teams = `SELECT teams.name FROM users JOIN teams ON teams.id = active_team_id ORDER BY users.id`;
  // Ann gets the later of the two she entered, Bo a team of his own, as merely being put into one
  // does not count, and Cy stays where he was although he entered team 2 as well.
  assert.deepEqual(start('teams.sqlite').prepare(teams).pluck().all(), ['Entered', "bo@example.com's Team", 'Own']);
});

test("a desktop's folders take over the shipped defaults, newer ones too, and keep what is the operator's", () => {
  const app = join(folder, 'app');
  const data = join(folder, 'data');
  // Moves the configured paths out of the real base folder: those whose name starts with appSource
  // stand for the shipped files, the rest for the operator's data.
  const moved = Object.entries(config.paths).map(([name, path]) => [
    name,
    path.replace(config.paths.base, name.startsWith('appSource') ? app : data),
  ]);
  const paths = Object.fromEntries(moved) as typeof config.paths;
  const put = (path: string, text: string) => {
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, text);
  };
  const read = (path: string) => readFileSync(join(data, path), 'utf8');

  put(join(app, 'Templates/clock/index.html'), 'clock 1');
  put(join(app, 'config.json'), '{}');
  initializeDesktopDirectories(paths);
  const folders = ['Fonts', 'Functions', 'Logos', 'Projects', 'Resources', 'Templates', 'UserTemplates'];
  // Capitals sort before small letters, so config.json and exports come last.
  assert.deepEqual(readdirSync(data).sort(), [...folders, 'config.json', 'exports']);

  put(join(data, 'Templates/mine.html'), 'mine');
  put(join(data, 'config.json'), '{"mine":true}');
  put(join(app, 'Templates/clock/index.html'), 'clock 2');
  put(join(app, 'config.json'), '{"shipped":true}');
  // A minute ahead, so the shipped files are clearly newer than the copies made a moment ago.
  const later = new Date(Date.now() + 60_000);
  for (const file of ['Templates/clock/index.html', 'config.json']) utimesSync(join(app, file), later, later);
  initializeDesktopDirectories(paths);
  assert.equal(read('Templates/clock/index.html'), 'clock 2');
  assert.equal(read('Templates/mine.html'), 'mine');
  // The shipped config.json is newer too, but unlike a shipped template it does not replace what
  // is there.
  assert.equal(read('config.json'), '{"mine":true}');
});

test('what was written is in the file itself, although a thread waits for the disk', async () => {
  const db = start('aside.sqlite');
  open!.waitForDiskAside();
  db.exec("CREATE TABLE notes (text); INSERT INTO notes VALUES ('kept')");
  const path = join(folder, 'aside.sqlite');
  // Reads the file past SQLite, so text that is only in the log does not show. The loop ends once
  // the thread has moved it over.
  while (!readFileSync(path).includes('kept')) await setTimeout(20);
  db.exec("INSERT INTO notes VALUES ('the last')");
  // The last note may still be in the log, so close has to bring it into the file. It is awaited
  // because the thread ends only after the connection is closed.
  await open!.close();
  assert.ok(readFileSync(path).includes('the last'));
  // A leftover log or shared memory file would begin with the same name and show up here.
  const left = readdirSync(folder).filter((name) => name.startsWith('aside'));
  assert.deepEqual(left, ['aside.sqlite'], 'the thread still has it open');
});

test('a change that reads first is not lost when a thread writes in between', () => {
  const db = start('threads.sqlite');
  db.exec('CREATE TABLE notes (text)');
  const thread = openSecondConnection(db.name);
  // Both connections live in the same JavaScript thread, so waiting for the lock would block the
  // very transaction that holds it. With 0 the insert fails at once.
  thread.pragma('busy_timeout = 0');
  const add = (to: Connection) => to.prepare("INSERT INTO notes VALUES ('note')").run();
  // The transaction takes the write lock when it begins, not at its first write. Otherwise the
  // other connection could write after the SELECT, and add(db) would fail because its view of the
  // data is out of date.
  db.transaction(() => {
    db.prepare('SELECT * FROM notes').all();
    assert.throws(() => add(thread), /locked/, 'it waits for its turn');
    add(db);
  })();
  // After the commit the lock is free, so the same insert succeeds and both notes are counted.
  add(thread);
  thread.close();
  assert.equal(db.prepare('SELECT count(*) FROM notes').pluck().get(), 2);
});
