/*
 * Upgrades an older database in place by looking at its columns, constraints and index
 * definitions, without consulting a version number. Missing columns come from two lists, while
 * bookings are copied into a new table where ALTER TABLE can't make the change. Order matters: an
 * interrupted rebuild is recovered first, then hours become slots, then booking columns are added,
 * and only then is the unique constraint removed. The tables have to exist beforehand, and indexes
 * that go with a dropped table aren't made again here.
 */
import type { Connection } from './connection.ts';
import { generateTeamBroadcastTokens } from './repairs.ts';
import { keptParts } from './schema/kept.ts';
import { bookingTable } from './schema/rundowns.ts';

/**
 * One step of addColumns. Columns that belong to one fill share an entry, so that they arrive
 * together with their values.
 */
interface Addition {
  table: string;
  /** Column definitions by column name. */
  columns: Record<string, string>;
  /** Fills the new columns of the rows that are there. */
  fill?: string;
  /**
   * Both messages are optional and are printed only when a column was in fact missing.
   */
  before?: string;
  after?: string;
}

/**
 * SQLite accepts a NOT NULL column on a table with rows only if it has a default other than NULL,
 * hence those of session_round, bytes and missing_mails. Columns of the bookings don't belong
 * here, as these entries run before that table is recovered and converted.
 */
const additions: Addition[] = [
  {
    table: 'users',
    columns: { render_token: 'TEXT' },
    before: 'Adding render_token column to users table',
    after: 'render_token column added',
  },
  {
    table: 'users',
    columns: { active_team_id: 'INTEGER REFERENCES teams(id) ON DELETE SET NULL' },
    before: 'Adding active_team_id column to users table',
    after: 'active_team_id column added',
  },
  {
    table: 'users',
    columns: { session_round: 'INTEGER NOT NULL DEFAULT 0' },
    before: 'Adding session_round column to users table',
    after: 'users.session_round added',
  },
  {
    table: 'teams',
    columns: { broadcast_token: 'TEXT' },
    before: 'Adding broadcast_token column to teams table',
    after: 'broadcast_token column added',
  },
  {
    table: 'team_members',
    columns: { entered: 'INTEGER DEFAULT 1' },
    before: 'Adding entered column to team_members table',
    after: 'team_members.entered added',
  },
  {
    table: 'api_sources',
    columns: { auth: 'TEXT' },
    before: 'Adding auth column to api_sources table',
    after: 'api_sources.auth added',
  },
  {
    table: 'api_sources',
    columns: { config: 'TEXT' },
    before: 'Adding config column to api_sources table',
    after: 'api_sources.config added',
  },
  {
    table: 'tricaster_connections',
    columns: { source_type: "TEXT DEFAULT 'tricaster'" },
    before: 'Adding source_type column to tricaster_connections table',
    after: 'tricaster_connections.source_type added',
  },
  {
    table: 'tricaster_connections',
    columns: { use_tricaster_media_player: 'INTEGER DEFAULT 1' },
    before: 'Adding use_tricaster_media_player to tricaster_connections table',
    after: 'tricaster_connections.use_tricaster_media_player added',
  },
  {
    table: 'tricaster_connections',
    columns: { use_ndi_video: 'INTEGER DEFAULT 0' },
    before: 'Adding use_ndi_video to tricaster_connections table',
    after: 'tricaster_connections.use_ndi_video added',
  },
  { table: 'tricaster_connections', columns: { chosen_elsewhere: 'INTEGER NOT NULL DEFAULT 0' } },
  {
    table: 'tricaster_media_library_items',
    columns: { media_id: 'TEXT' },
    before: 'Adding media_id to media library items',
    after: 'tricaster_media_library_items.media_id added',
  },
  {
    table: 'users',
    columns: { last_login: 'DATETIME' },
    before: 'Adding last_login to users table',
    after: 'last_login added',
  },
  { table: 'playlists', columns: { news_suite_palette: 'TEXT' } },
  {
    table: 'playlists',
    columns: { bytes: 'INTEGER NOT NULL DEFAULT 0' },
    fill: `UPDATE playlists SET bytes = (
      SELECT ifnull(sum(octet_length(data)), 0) FROM playlist_items WHERE playlist_id = playlists.id)`,
  },
  {
    table: 'playlist_items',
    columns: { bucket_id: 'TEXT' },
    before: 'Adding bucket_id column to playlist_items table',
    after: 'bucket_id column added',
  },
  {
    table: 'playlist_items',
    columns: { position: 'INTEGER' },
    before: 'Adding position column to playlist_items table',
    after: 'position column added',
  },
  {
    table: 'mail_accounts',
    columns: { synced_mailbox: 'TEXT', synced_to: 'INTEGER', missing_mails: "TEXT NOT NULL DEFAULT '[]'" },
    fill: `UPDATE mail_accounts SET synced_mailbox = imap_user || '@' || imap_host || ':' || imap_port || '/' || imap_mailbox || ' ',
      synced_to = (SELECT max(imap_uid) FROM mail_messages WHERE account_id = mail_accounts.id AND mailbox = imap_mailbox)`,
    after: 'mail_accounts.synced_mailbox/synced_to/missing_mails added',
  },
  { table: 'mail_campaigns', columns: { waits_for: 'TEXT' }, after: 'mail_campaigns.waits_for added' },
];

const BOOKINGS = 'playlist_hour_schedules';

/**
 * Applied between the two rebuilds. A table that came from hours was just made in the new form and
 * needs none of these; one that had slots already gets them here, because the next rebuild names
 * them in its SELECT.
 */
const bookingAdditions: Addition[] = [
  {
    table: BOOKINGS,
    columns: { start_time: 'TEXT', end_time: 'TEXT' },
    after: 'playlist_hour_schedules.start_time/end_time added',
  },
  {
    table: BOOKINGS,
    columns: { end_date_key: 'TEXT' },
    fill: `UPDATE ${BOOKINGS} SET end_date_key = date_key`,
    after: 'playlist_hour_schedules.end_date_key added',
  },
  { table: BOOKINGS, columns: { notes: 'TEXT' }, after: 'playlist_hour_schedules.notes added' },
  {
    table: BOOKINGS,
    columns: { production_info_json: 'TEXT' },
    after: 'playlist_hour_schedules.production_info_json added',
  },
  { table: BOOKINGS, columns: { team_roles_json: 'TEXT' }, after: 'playlist_hour_schedules.team_roles_json added' },
  { table: BOOKINGS, columns: { studio_plan_json: 'TEXT' }, after: 'playlist_hour_schedules.studio_plan_json added' },
  {
    table: BOOKINGS,
    columns: { event_status: "TEXT DEFAULT 'new'" },
    after: 'playlist_hour_schedules.event_status added',
  },
];

/** Brings the tables of an older file up to date; what they lack decides what there is to do. */
export function runMigrations(db: Connection): void {
  for (const addition of additions) addColumns(db, addition);
  // Needs the broadcast_token column, which the loop above adds.
  generateTeamBroadcastTokens(db);
  // Runs at each start without a message, and changes nothing once no row has the old value.
  db.exec("UPDATE tricaster_connections SET source_type = 'media_server' WHERE source_type = 'media_library'");
  // Comes before the rebuilds because they drop any leftover table of the name they use, and that
  // table may hold the only copy of the bookings. What is recovered may also need the steps below.
  recoverBookings(db);
  splitHoursIntoSlots(db);
  for (const addition of bookingAdditions) addColumns(db, addition);
  allowOverlappingBookings(db);
  dropOutdatedSizes(db);
}

/**
 * The table must exist, since one without columns would seem to lack them all and ALTER TABLE
 * would fail. The fill runs over the whole table as soon as one column of the entry is missing, so
 * a column added later to an entry with a fill would have the others overwritten.
 */
function addColumns(db: Connection, { table, columns, fill, before, after }: Addition): void {
  const present = columnsOf(db, table);
  const missing = Object.entries(columns).filter(([name]) => !present.includes(name));
  if (missing.length === 0) return;
  if (before) console.log(`[Database] Migrating: ${before}`);
  // SQLite can roll back ALTER TABLE too. Without the transaction, a process that ends between the
  // new column and its fill would leave the column present, and no later start would fill it.
  db.transaction(() => {
    for (const [name, definition] of missing) db.exec(`ALTER TABLE ${table} ADD COLUMN ${name} ${definition}`);
    if (fill) db.exec(fill);
  })();
  if (after) console.log(`[Database] Migration complete: ${after}`);
}

/** An index that lacks a newer column would have every text read to count them. It is made anew with the others. */
function dropOutdatedSizes(db: Connection): void {
  const made = db.prepare<[string], string>('SELECT sql FROM sqlite_master WHERE name = ?').pluck();
  for (const { index, definition } of keptParts) {
    // SQLite keeps the text of the statement that made an index, so any change of the definition
    // counts as outdated, even one in spacing. For an index that isn't there, get returns
    // undefined and the DROP does nothing.
    if (made.get(index) !== `CREATE INDEX ${definition}`) db.exec(`DROP INDEX IF EXISTS ${index}`);
  }
}

function splitHoursIntoSlots(db: Connection): void {
  if (columnsOf(db, BOOKINGS).includes('slot')) return;
  console.log('[Database] Migrating: Upgrading playlist_hour_schedules to half-hour slots');
  // Names and values are matched by position. Hour 7 becomes slot 14 from 07:00 to 08:00; hour 23
  // becomes slot 46 from 23:00, and 24 % 24 makes its end 00:00 with the end day still date_key.
  rebuildBookings(
    db,
    'playlist_hour_schedules_v2',
    `${KEPT_COLUMNS}, slot, start_time, end_date_key, end_time, event_status`,
    `${KEPT_COLUMNS}, hour * 2, printf('%02d:00', hour), date_key, printf('%02d:00', (hour + 1) % 24), 'new'`,
  );
  console.log('[Database] Migration complete: playlist_hour_schedules upgraded to half-hour slots');
}

function allowOverlappingBookings(db: Connection): void {
  // Origin u stands for a UNIQUE constraint in the table's definition. ALTER TABLE can't remove
  // one, so the table has to be rebuilt, and the new one no longer matches this query.
  const onePerSlot = `SELECT 1 FROM pragma_index_list('${BOOKINGS}') WHERE "unique" = 1 AND origin = 'u'`;
  if (!db.prepare(onePerSlot).get()) return;
  console.log('[Database] Migrating: Allowing overlapping playlist scheduler bookings');
  const copied = `${KEPT_COLUMNS}, slot, start_time, end_time, notes, production_info_json, team_roles_json, studio_plan_json`;
  // An empty end day or status counts like a missing one: nullif turns '' into NULL, and coalesce
  // then takes date_key or 'new'.
  rebuildBookings(
    db,
    'playlist_hour_schedules_multi',
    `${copied}, end_date_key, event_status`,
    `${copied}, coalesce(nullif(end_date_key, ''), date_key), coalesce(nullif(event_status, ''), 'new')`,
  );
  console.log('[Database] Migration complete: overlapping scheduler bookings enabled');
}

/**
 * Copied unchanged by both rebuilds. The id is among them, so a booking keeps its number.
 */
const KEPT_COLUMNS =
  'id, team_id, user_id, date_key, name, content_type, color, loop, playlist_json, updated_by, created_at, updated_at';

function rebuildBookings(db: Connection, rebuilt: string, columns: string, values: string): void {
  // Older versions didn't enforce references: a booking whose team or editor is gone is copied as it is.
  db.pragma('foreign_keys = OFF');
  try {
    db.transaction(() => {
      // Clears what an earlier attempt may have left under this name, or the CREATE after it would
      // fail.
      db.exec(`DROP TABLE IF EXISTS ${rebuilt}`);
      db.exec(bookingTable(rebuilt));
      db.exec(`INSERT INTO ${rebuilt} (${columns}) SELECT ${values} FROM ${BOOKINGS}`);
      replaceBookings(db, rebuilt);
    })();
  } finally {
    db.pragma('foreign_keys = ON');
  }
}

/** An older version that was ended in the middle of a rebuild left the bookings under the new table's name. */
function recoverBookings(db: Connection): void {
  for (const rebuilt of ['playlist_hour_schedules_v2', 'playlist_hour_schedules_multi']) {
    // Skips a name that has no table, and leaves a leftover alone as soon as the regular table has
    // a row, so newer bookings are never replaced by older ones.
    if (columnsOf(db, rebuilt).length === 0 || db.prepare(`SELECT 1 FROM ${BOOKINGS}`).get()) continue;
    // Both statements succeed or neither does; an end between them would leave no table under the
    // regular name.
    db.transaction(() => replaceBookings(db, rebuilt))();
  }
}

function replaceBookings(db: Connection, rebuilt: string): void {
  db.exec(`DROP TABLE ${BOOKINGS}; ALTER TABLE ${rebuilt} RENAME TO ${BOOKINGS}`);
}

function columnsOf(db: Connection, table: string): string[] {
  // Unlike a SELECT on the table, this gives an empty list for a table that doesn't exist, which
  // recoverBookings relies on.
  return db.prepare<[string], string>('SELECT name FROM pragma_table_info(?)').pluck().all(table);
}
