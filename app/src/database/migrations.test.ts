/*
 * Checks that DatabaseService turns files of older layouts into what a new file looks like, with
 * their rows kept. The files are written from SQL text into a temporary folder, opened through the
 * service and compared with the shape of a file made from nothing, which is taken once while the
 * module loads. One test kills a child process at several points of the upgrade and lets a second
 * start finish the work. Every case has a file name of its own, so the killed ones can run side by
 * side.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import Database from 'better-sqlite3';
import { DatabaseService } from './DatabaseService.ts';

/**
 * The random suffix keeps runs at the same time apart, and the hook below removes the folder with
 * whatever SQLite left beside the files.
 */
const folder = mkdtempSync(join(tmpdir(), 'torva-migrations-'));
after(() => rmSync(folder, { recursive: true, force: true }));

/** The tables of the first versions, with a booking of a team that is gone: references weren't enforced then. */
const FIRST_VERSION = `
  PRAGMA foreign_keys = OFF;
  CREATE TABLE users (id INTEGER PRIMARY KEY AUTOINCREMENT, email TEXT UNIQUE NOT NULL, password_hash TEXT, name TEXT,
    is_admin INTEGER DEFAULT 0, created_at DATETIME DEFAULT CURRENT_TIMESTAMP);
  CREATE TABLE teams (id INTEGER PRIMARY KEY AUTOINCREMENT, name TEXT NOT NULL,
    created_at DATETIME DEFAULT CURRENT_TIMESTAMP, updated_at DATETIME DEFAULT CURRENT_TIMESTAMP);
  CREATE TABLE playlists (id INTEGER PRIMARY KEY AUTOINCREMENT, user_id INTEGER NOT NULL, name TEXT NOT NULL,
    description TEXT, created_at DATETIME, updated_at DATETIME);
  CREATE TABLE playlist_items (id INTEGER PRIMARY KEY AUTOINCREMENT, playlist_id INTEGER NOT NULL, item_id INTEGER NOT NULL,
    template TEXT, placement TEXT, render_target INTEGER, duration INTEGER, fields TEXT, pool_id INTEGER, data TEXT,
    created_at DATETIME, updated_at DATETIME);
  CREATE TABLE api_sources (id INTEGER PRIMARY KEY AUTOINCREMENT, team_id INTEGER, user_id INTEGER NOT NULL,
    name TEXT NOT NULL, url TEXT NOT NULL, last_fetched DATETIME, created_at DATETIME, updated_at DATETIME);
  CREATE TABLE tricaster_connections (id INTEGER PRIMARY KEY AUTOINCREMENT, team_id INTEGER, user_id INTEGER NOT NULL,
    name TEXT NOT NULL, url TEXT NOT NULL, auth TEXT, target_ddr TEXT, show_on_switcher INTEGER,
    last_connected DATETIME, created_at DATETIME, updated_at DATETIME);
  CREATE TABLE tricaster_media_library_items (id INTEGER PRIMARY KEY AUTOINCREMENT, team_id INTEGER,
    user_id INTEGER NOT NULL, connection_id INTEGER NOT NULL, path TEXT NOT NULL, name TEXT, virtual_folder TEXT,
    tags TEXT, source TEXT, size INTEGER, mime_type TEXT, duration REAL, created_at DATETIME, updated_at DATETIME,
    uploaded_at DATETIME);
  CREATE TABLE playlist_hour_schedules (id INTEGER PRIMARY KEY AUTOINCREMENT, team_id INTEGER, user_id INTEGER,
    date_key TEXT NOT NULL, hour INTEGER NOT NULL CHECK(hour >= 0 AND hour <= 23), name TEXT, content_type TEXT,
    color TEXT, loop INTEGER DEFAULT 0, playlist_json TEXT NOT NULL, updated_by INTEGER, created_at DATETIME,
    updated_at DATETIME, UNIQUE(team_id, date_key, hour));
  INSERT INTO users (email, name) VALUES ('ann@example.com', 'Ann'), ('bo@example.com', '');
  INSERT INTO teams (name) VALUES ('Studio'), ('Sport'), ('News');
  INSERT INTO tricaster_connections (user_id, name, url) VALUES (1, 'Mixer', 'http://127.0.0.1');
  INSERT INTO playlist_hour_schedules (id, team_id, user_id, date_key, hour, name, playlist_json, updated_at)
    VALUES (4, 99, 1, '2024-05-01', 7, 'Breakfast', '[1]', '2024-04-30 10:00:00'),
           (9, 1, 1, '2024-05-01', 23, 'Late', '[2]', '2024-04-30 11:00:00');`;

/** The bookings as they were while two of them couldn't share a slot, before they had an end day and a status. */
const ONE_PER_SLOT = `
  CREATE TABLE playlist_hour_schedules (id INTEGER PRIMARY KEY AUTOINCREMENT, team_id INTEGER, user_id INTEGER,
    date_key TEXT NOT NULL, slot INTEGER NOT NULL, name TEXT, content_type TEXT, color TEXT, loop INTEGER DEFAULT 0,
    playlist_json TEXT NOT NULL, updated_by INTEGER, created_at DATETIME, updated_at DATETIME,
    UNIQUE(team_id, date_key, slot));
  INSERT INTO playlist_hour_schedules (id, date_key, slot, name, playlist_json)
    VALUES (3, '2024-05-01', 14, 'Breakfast', '[1]'), (8, '2024-05-02', 47, 'Late', '[2]');`;

/**
 * All tables that the first versions lacked, or that are made anew for them, as they were published. This list stays as
 * it is: only a migration brings such a file what the schema has got since.
 */
const PUBLISHED = `
  CREATE TABLE contacts (id, name, email, message, is_read, created_at);
  CREATE TABLE friends (id, user_id1, user_id2, status, created_at, updated_at);
  CREATE TABLE mail_accounts (id, name, email, display_name, reply_to, smtp_host, smtp_port, smtp_secure, smtp_user,
    smtp_password_encrypted, imap_host, imap_port, imap_secure, imap_user, imap_password_encrypted, imap_mailbox,
    is_default, is_enabled, last_tested_at, last_sync_at, last_sync_error, synced_mailbox, synced_to, missing_mails,
    created_by, created_at, updated_at);
  CREATE TABLE mail_campaign_recipients (id, campaign_id, email, name, status, attempts, provider_message_id, error,
    unsubscribe_token, sent_at, created_at, updated_at);
  CREATE TABLE mail_campaigns (id, account_id, template_id, name, subject, html_body, text_body, audience_key, status,
    total_count, sent_count, failed_count, suppressed_count, waits_for, created_by, started_at, completed_at,
    created_at, updated_at);
  CREATE TABLE mail_messages (id, account_id, contact_id, campaign_id, campaign_recipient_id, direction, mailbox,
    imap_uid, message_id, in_reply_to, references_json, thread_key, from_name, from_email, to_json, cc_json,
    reply_to_email, subject, text_body, html_body, is_read, status, error, provider_response_json, received_at,
    sent_at, created_by, created_at);
  CREATE TABLE mail_microsoft_credentials (account_id, refresh_token_encrypted);
  CREATE TABLE mail_suppressions (email, reason, source, created_at);
  CREATE TABLE mail_templates (id, name, subject, html_body, text_body, created_by, created_at, updated_at);
  CREATE TABLE media_catalog_items (id, media_id, user_id, team_id, team_scope, name, relative_path, absolute_path,
    virtual_folder, media_type, mime_type, size, duration, width, height, hash, tags, favorite, source, status,
    modified_at, indexed_at, created_at, updated_at);
  CREATE TABLE media_catalog_shared_folders (id, scope_key, source_key, folder_path, updated_at);
  CREATE TABLE media_catalog_shared_items (id, scope_key, team_id, owner_user_id, source_key, source_type,
    source_name, media_id, name, relative_path, virtual_folder, media_type, mime_type, size, duration, tags, favorite,
    status, indexed_at, created_at, updated_at);
  CREATE TABLE oauth_providers (id, user_id, provider, provider_user_id, profile_data, access_token, refresh_token,
    created_at, updated_at);
  CREATE TABLE playlist_hour_schedules (id, team_id, user_id, date_key, slot, start_time, end_date_key, end_time,
    name, content_type, event_status, color, loop, playlist_json, notes, production_info_json, team_roles_json,
    studio_plan_json, updated_by, created_at, updated_at);
  CREATE TABLE playlist_scheduler_settings (id, team_id, user_id, fallback_name, fallback_content_type,
    fallback_color, fallback_playlist_json, updated_by, created_at, updated_at);
  CREATE TABLE team_invitations (id, team_id, email, role, token, invited_by, created_at, expires_at, accepted_at);
  CREATE TABLE team_members (id, team_id, user_id, role, joined_at, entered);
  CREATE TABLE team_settings (id, team_id, setting_key, setting_value, updated_at);
  CREATE TABLE template_bucket_assignments (id, template_filename, bucket_id, user_id, sort_order, created_at);
  CREATE TABLE template_buckets (id, name, is_global, user_id, sort_order, is_visible, created_at, updated_at);
  CREATE TABLE tricaster_media_library_folders (id, team_id, user_id, name, created_at, updated_at);
  CREATE TABLE user_field_suggestions (id, user_id, template, field_name, suggestion_text, created_at, updated_at);
  CREATE TABLE user_logos (user_id, logo_type, data, mime_type, updated_at);
  CREATE TABLE user_recovery_codes (id, user_id, code_hash, expires_at, created_at, used_at);
  CREATE TABLE user_settings (id, user_id, setting_key, setting_value, updated_at);
  CREATE INDEX idx_playlist_hour_schedules_team_id_size ON playlist_hour_schedules(team_id, length(notes));`;

/**
 * Uses a bare better-sqlite3 connection, so that the file holds just the given SQL and nothing of
 * today's schema. It is closed before the path is returned, because the next to open it may be
 * another process.
 */
function write(name: string, sql: string): string {
  const path = join(folder, name);
  const db = new Database(path);
  db.exec(sql);
  db.close();
  return path;
}

/**
 * Runs the whole start of the service, upgrade included. The caller gets the service as well as
 * its connection, since it has to close the service before the same file is opened again.
 */
function open(path: string) {
  const database = new DatabaseService(path);
  database.initialize();
  return { database, db: database.getDb() };
}

type Row = Record<string, unknown>;
/**
 * Copies each row into an object literal, so that the deep comparisons below look at plain column
 * values.
 */
const rows = (db: Database.Database, sql: string) =>
  db
    .prepare<[], Row>(sql)
    .all()
    .map((row) => ({ ...row }));

/**
 * States what has to be true of a FIRST_VERSION file after any upgrade, whether it went through in
 * one start or was killed and taken up again. It reads currentShape, which is set further down, so
 * it can only be called once the module has got past that line.
 */
function assertUpToDate(db: Database.Database) {
  const bookings =
    'SELECT id, team_id, slot, start_time, end_date_key, end_time, event_status, name, updated_at FROM playlist_hour_schedules ORDER BY id';
  // Both bookings lie on the same day and had neither column before. The end day is copied from
  // date_key, even for the late one that ends at 00:00.
  const day = { end_date_key: '2024-05-01', event_status: 'new' };
  // Hours became half-hour slots: 7 gives slot 14 from 07:00 to 08:00, and 23 gives slot 46 from
  // 23:00 to 00:00. Booking 4 belongs to team 99, which doesn't exist, and must survive all the
  // same. The ids 4 and 9 show that rows are copied with their ids and not numbered anew.
  assert.deepEqual(rows(db, bookings), [
    {
      id: 4,
      team_id: 99,
      slot: 14,
      start_time: '07:00',
      end_time: '08:00',
      name: 'Breakfast',
      updated_at: '2024-04-30 10:00:00',
      ...day,
    },
    {
      id: 9,
      team_id: 1,
      slot: 46,
      start_time: '23:00',
      end_time: '00:00',
      name: 'Late',
      updated_at: '2024-04-30 11:00:00',
      ...day,
    },
  ]);
  // The connection was inserted before these columns existed, so the values are the defaults that
  // came with ADD COLUMN.
  assert.deepEqual(
    rows(
      db,
      'SELECT source_type, use_tricaster_media_player AS player, use_ndi_video AS ndi FROM tricaster_connections',
    ),
    [{ source_type: 'tricaster', player: 1, ndi: 0 }],
  );
  // The inner joins drop a user who has no active team, or who isn't a member of it. Two rows in
  // the result therefore prove that both accounts got a team, a membership and the link between
  // them.
  const teams = rows(
    db,
    `SELECT u.id, u.render_token, t.name, t.broadcast_token, m.role FROM users u
    JOIN teams t ON t.id = u.active_team_id JOIN team_members m ON m.team_id = t.id AND m.user_id = u.id ORDER BY u.id`,
  );
  // Bo's name is an empty string, so the team is named after the email address.
  assert.deepEqual(
    teams.map((row) => [row.id, row.name, row.role]),
    [
      [1, "Ann's Team", 'owner'],
      [2, "bo@example.com's Team", 'owner'],
    ],
  );
  // Gathers the two render tokens and the broadcast tokens of all teams, those without a member
  // included.
  const tokens = [
    ...teams.map((row) => row.render_token),
    ...rows(db, 'SELECT broadcast_token FROM teams').map((row) => row.broadcast_token),
  ];
  // Two users and five teams make 7: Studio, Sport and News were there, and two personal teams
  // were added. A personal team made again after a killed start would give 8, a shared token 6.
  assert.equal(new Set(tokens).size, 7, 'no personal team is made twice, no token is shared');
  // A missing token fails here too, since String turns null into the text "null".
  for (const token of tokens) assert.match(String(token), /^[0-9a-f]{32}$/);
  // SQLite's plan says SEARCH when it can use an index and SCAN when it reads the whole table.
  const [lookUp] = rows(db, "EXPLAIN QUERY PLAN SELECT * FROM users WHERE render_token = 'x'");
  assert.match(String(lookUp?.detail), /^SEARCH/, 'no page waits for a walk through all accounts');
  // Rebuilding the bookings switches enforcement off for the connection, so this shows that it was
  // switched on again.
  assert.equal(db.pragma('foreign_keys', { simple: true }), 1);
  assert.equal(shape(db), currentShape, 'an upgraded file has the columns and indexes of a fresh one');
}

/** Every table's columns and every named index, in an order of their own. */
function shape(db: Database.Database): string {
  // Only names are compared, not types or defaults, which is why PUBLISHED can do with untyped
  // columns. The name pattern leaves out SQLite's own tables, such as sqlite_sequence.
  const columns = `SELECT t.name || '.' || c.name FROM sqlite_master t, pragma_table_info(t.name) c
    WHERE t.type = 'table' AND t.name NOT LIKE 'sqlite_%'`;
  // The SQL is part of the text, so an index with the right name but an older definition counts as
  // a difference. The indexes SQLite makes by itself for UNIQUE and PRIMARY KEY have no SQL and
  // are left out.
  const indexes = `SELECT name || sql FROM sqlite_master WHERE type = 'index' AND sql IS NOT NULL`;
  // Sorting makes the result independent of history: a column added by ALTER TABLE stands last in
  // its table, while a fresh table may have it in the middle.
  return db.prepare(`${columns} UNION ${indexes} ORDER BY 1`).pluck().all().join('\n');
}
/**
 * Starting on a path without a file gives the schema as it is today. All comparisons use this one
 * result, so a new column or index needs no change here, only a migration that brings it to older
 * files.
 */
const fresh = open(join(folder, 'fresh.sqlite'));
const currentShape = shape(fresh.db);
fresh.database.close();

test('a file of the first version is brought up to date, and the next start finds nothing to do', (t) => {
  const path = write('first.sqlite', FIRST_VERSION);
  const first = open(path);
  assertUpToDate(first.db);
  // Puts back an outdated value that the next start has to replace with media_server.
  first.db.exec("UPDATE tricaster_connections SET source_type = 'media_library'");
  // Taken after the first upgrade, so it holds the tokens and active teams that were made then.
  const before = rows(first.db, 'SELECT * FROM users');
  first.database.close();

  // The mock is set only now, because the first start does report its migrations. It belongs to
  // this test's context and is undone when the test ends.
  const log = t.mock.method(console, 'log');
  const second = open(path);
  // A column added or a table rebuilt a second time would show up as a message. The change of
  // source_type isn't logged, so the count stays at 0 although that row is updated.
  assert.equal(log.mock.callCount(), 0);
  // Tokens must outlast a restart: were they made anew, addresses that carry them would stop
  // working.
  assert.deepEqual(rows(second.db, 'SELECT * FROM users'), before);
  assert.deepEqual(rows(second.db, 'SELECT source_type FROM tricaster_connections'), [{ source_type: 'media_server' }]);
  second.database.close();
});

test('a published file gets every column and index that came later', () => {
  // PUBLISHED has no users, teams or playlists, so the start has to create those and extend the
  // tables that are there. Its index on length(notes) has an outdated definition and must be
  // replaced, or the shapes would differ.
  const { database, db } = open(write('published.sqlite', PUBLISHED));
  assert.equal(shape(db), currentShape);
  database.close();
});

test('bookings that excluded each other may overlap afterwards', () => {
  // This layout has slots already, so the conversion from hours is skipped. It still has the
  // UNIQUE constraint, which leads to the other rebuild.
  const { database, db } = open(write('slots.sqlite', ONE_PER_SLOT));
  // The end day was filled from each row's own date_key, and the status is the default of the
  // added column.
  const kept = rows(db, 'SELECT id, slot, end_date_key, event_status, name FROM playlist_hour_schedules ORDER BY id');
  assert.deepEqual(kept, [
    { id: 3, slot: 14, end_date_key: '2024-05-01', event_status: 'new', name: 'Breakfast' },
    { id: 8, slot: 47, end_date_key: '2024-05-02', event_status: 'new', name: 'Late' },
  ]);
  const book = db.prepare(
    "INSERT INTO playlist_hour_schedules (date_key, slot, playlist_json) VALUES ('2024-05-01', ?, '[]')",
  );
  // Breakfast, booking 3, already has this day and slot.
  book.run(14);
  // Slots run from 0 to 47, the half hour that starts at 23:30. The old table had no such check,
  // so the error shows that the rebuilt definition is in use.
  assert.throws(() => book.run(48), /CHECK/);
  assert.equal(shape(db), currentShape);
  database.close();
});

test('bookings that an older version lost sight of in an interrupted rebuild come back', () => {
  // Renaming the table in the SQL gives the state between the two steps of a replacement: the old
  // table is dropped, and the copy doesn't have its name yet.
  const path = write(
    'interrupted.sqlite',
    ONE_PER_SLOT.replaceAll('playlist_hour_schedules', 'playlist_hour_schedules_v2'),
  );
  const { database, db } = open(path);
  // Both rows have to be found under the regular name, not in an empty table that the start made
  // in the meantime.
  assert.equal(db.prepare('SELECT count(*) FROM playlist_hour_schedules').pluck().get(), 2);
  // The recovered table still had the old layout, so this also shows that the later steps ran on
  // it. A leftover table under the name with _v2 would make the shapes differ.
  assert.equal(shape(db), currentShape);
  database.close();
});

test('the mailbox of a sender is read on from where an older version stopped', () => {
  const path = join(folder, 'mailbox.sqlite');
  // Begins with a current file and takes the three columns away again, which gives an older file
  // without writing out its whole schema.
  const older = open(path);
  older.db.exec(`
    ALTER TABLE mail_accounts DROP COLUMN synced_mailbox;
    ALTER TABLE mail_accounts DROP COLUMN synced_to;
    ALTER TABLE mail_accounts DROP COLUMN missing_mails;
    INSERT INTO mail_accounts (name, email, smtp_host, smtp_user, smtp_password_encrypted, imap_host, imap_user)
      VALUES ('News', 'news@example.com', 'smtp.example.com', 'news', 'x', 'imap.example.com', 'news'),
             ('Silent', 'silent@example.com', 'smtp.example.com', 'silent', 'x', NULL, NULL);
    INSERT INTO mail_messages (account_id, direction, mailbox, imap_uid, thread_key)
      VALUES (1, 'inbound', 'INBOX', 40, 'a'), (1, 'inbound', 'INBOX', 41, 'b');`);
  older.database.close();
  const { database, db } = open(path);
  // The first account continues after 41, the higher of its two stored uids, and the key ends in
  // the space that the fill appends. Silent has no IMAP host, and joining text with NULL gives
  // NULL in SQL, so its key stays empty. It has no mails either, so max finds nothing.
  assert.deepEqual(rows(db, 'SELECT synced_mailbox, synced_to, missing_mails FROM mail_accounts'), [
    { synced_mailbox: 'news@imap.example.com:993/INBOX ', synced_to: 41, missing_mails: '[]' },
    { synced_mailbox: null, synced_to: null, missing_mails: '[]' },
  ]);
  assert.equal(shape(db), currentShape);
  database.close();
});

// Each point gets its own subtest, file and child process, which lets them all run at once.
test('a start killed at any point of the upgrade is completed by the next one', { concurrency: true }, async (t) => {
  // These are pieces of SQL, matched with their case. Some of the statements run inside a
  // transaction, such as the insert into the _v2 table and the rename: SQLite rolls those back
  // when the file is next opened, and the step starts over. The others are committed by
  // themselves, so the next start has to see which part is done.
  const points = [
    'CREATE TABLE',
    'ADD COLUMN broadcast_token',
    'SET broadcast_token',
    'INSERT INTO playlist_hour_schedules_v2',
    'RENAME TO',
    'CREATE INDEX',
    'SET render_token',
    'INSERT INTO team_members',
    'SET active_team_id',
  ];
  await Promise.all(
    points.map((point, index) =>
      t.test(point, async () => {
        const path = write(`killed-${index}.sqlite`, FIRST_VERSION);
        // Also guards the list above: if no statement contains the text any more, the child ends
        // by itself, the signal is null and this fails instead of testing nothing.
        assert.equal(await openAndDieAfter(path, point), 'SIGKILL');
        // This start runs in the test's own process with nothing patched, and has to finish what
        // the child left.
        const { database, db } = open(path);
        assertUpToDate(db);
        database.close();
      }),
    ),
  );
});

/** Opens the file in a process that kills itself right after the first statement that contains the text. */
async function openAndDieAfter(path: string, text: string): Promise<string | null> {
  // The methods are patched on the prototype before the service is made, so its own connection
  // uses them. The real statement runs first and the kill follows, which means its effect is in
  // the file or in an open transaction. SIGKILL can't be caught, so no finally block, rollback or
  // close runs. JSON.stringify turns the values into string literals, and the module is named by
  // its full URL because a script given with -e has no place of its own to resolve from.
  const script = `
    import Database from 'better-sqlite3';
    import { DatabaseService } from ${JSON.stringify(new URL('./DatabaseService.ts', import.meta.url).href)};
    const { exec, prepare } = Database.prototype;
    const dieAfter = (sql) => { if (sql.includes(${JSON.stringify(text)})) process.kill(process.pid, 'SIGKILL'); };
    Database.prototype.exec = function (sql) { exec.call(this, sql); dieAfter(sql); return this; };
    Database.prototype.prepare = function (sql) {
      const statement = prepare.call(this, sql);
      const { run } = statement;
      statement.run = (...values) => { const result = run.apply(statement, values); dieAfter(sql); return result; };
      return statement;
    };
    new DatabaseService(${JSON.stringify(path)}).initialize();`;
  // Runs the same Node as the test, with tsx to load the TypeScript sources. Only the error stream
  // is passed on, so a child that fails for another reason can be read about in the test output.
  const child = spawn(process.execPath, ['--import', 'tsx', '--input-type=module', '-e', script], {
    stdio: ['ignore', 'ignore', 'inherit'],
  });
  // The exit event brings a code and a signal. The signal is null for a process that ended by
  // itself, whatever its code.
  const [, signal] = await once(child, 'exit');
  return signal;
}
