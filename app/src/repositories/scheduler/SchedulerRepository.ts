/*
 * Reads and writes the bookings of a calendar and its one fallback in SQLite. The condition from
 * buildSchedulerWhere narrows reads, changes and deletions to one calendar, so an id from another
 * calendar matches nothing; new rows get their owner from ownerColumns. Whole bookings come back
 * through blocksWhere, which adds the name of the last editor. Inserts and updates run inside
 * AccountRoom.growing, while deletions go straight to the database.
 */
import type { BookingStatus } from '../../../shared/bookings.ts';
import type { Connection } from '../../database/connection.ts';
import { AccountRoom } from '../AccountRoom.ts';

/** Whose calendar: a team's or one user's own. */
export type CalendarOwner = { scopeType: 'team'; teamId: number } | { scopeType: 'user'; userId: number };

/** A booking's columns; the three of JSON keep what is stored when they are left out of a change. */
export interface BlockColumns {
  date_key: string;
  slot: number;
  start_time: string | null;
  /**
   * Null or empty means that the booking ends on the day of date_key.
   */
  end_date_key: string | null;
  end_time: string | null;
  name: string | null;
  content_type: string | null;
  event_status: BookingStatus | null;
  color: string | null;
  loop: number;
  playlist_json: string;
  notes: string | null;
  /**
   * In a change, undefined keeps what is stored, while null overwrites it.
   */
  production_info_json?: string | null | undefined;
  team_roles_json?: string | null | undefined;
  studio_plan_json?: string | null | undefined;
}

export interface BlockRow extends BlockColumns {
  id: number;
  updated_at: string;
  updated_by_name: string | null;
}

export interface FallbackColumns {
  fallback_name: string | null;
  fallback_content_type: string | null;
  fallback_color: string | null;
  fallback_playlist_json: string | null;
}

export interface FallbackRow extends FallbackColumns {
  updated_at: string;
}

/** The rows of one calendar only: a row that has both owners, or none, belongs to no calendar. */
export function buildSchedulerWhere(owner: CalendarOwner): { condition: string; values: number[] } {
  return owner.scopeType === 'team'
    ? { condition: 'team_id = ? AND user_id IS NULL', values: [owner.teamId] }
    : { condition: 'user_id = ? AND team_id IS NULL', values: [owner.userId] };
}

/**
 * Sets the other owner to null explicitly, because buildSchedulerWhere finds a row only if its
 * second owner is null.
 */
const ownerColumns = (owner: CalendarOwner) =>
  owner.scopeType === 'team' ? { team_id: owner.teamId, user_id: null } : { team_id: null, user_id: owner.userId };

/**
 * Takes the last day of the span first and then the first day. An empty or null end day falls back
 * to date_key. Days are compared as text, so keys must sort like the days they name. A booking
 * from 2024-03-01 to 2024-03-03 touches the span 2024-03-02 to 2024-03-05, since 03-01 <= 03-05
 * and 03-03 >= 03-02.
 */
const TOUCHING = "date_key <= ? AND COALESCE(NULLIF(end_date_key, ''), date_key) >= ?";

export class SchedulerRepository {
  private readonly room: AccountRoom;

  constructor(private readonly db: Connection) {
    this.room = new AccountRoom(db);
  }

  /** The bookings that touch a span of days, in the order of their start. */
  blocksBetween(owner: CalendarOwner, firstDay: string, lastDay: string): BlockRow[] {
    return this.blocksWhere(owner, TOUCHING, lastDay, firstDay);
  }

  /** How many bytes their rundowns have; none of them is read for that. */
  sizeBetween(owner: CalendarOwner, firstDay: string, lastDay: string): number {
    const { condition, values } = buildSchedulerWhere(owner);
    // total gives 0 rather than null when no booking matches, and octet_length counts bytes, not
    // characters.
    const sql = `SELECT total(octet_length(playlist_json)) FROM playlist_hour_schedules WHERE ${condition} AND ${TOUCHING}`;
    return this.db
      .prepare(sql)
      .pluck()
      .get(...values, lastDay, firstDay) as number;
  }

  /**
   * Undefined also when the id exists but belongs to another calendar.
   */
  block(owner: CalendarOwner, id: number): BlockRow | undefined {
    return this.blocksWhere(owner, 'id = ?', id)[0];
  }

  /**
   * The text of sought goes into the SQL as it is, so it must be fixed SQL with a placeholder for
   * each entry of given. The owner's value is bound first because its condition stands first.
   */
  private blocksWhere(owner: CalendarOwner, sought: string, ...given: unknown[]): BlockRow[] {
    const { condition, values } = buildSchedulerWhere(owner);
    // Filtering inside the subquery keeps bare names such as id from clashing with the columns of
    // users. The LEFT JOIN keeps bookings whose editor is not found; their name is then null.
    // Within a day, bookings without a start time come first, and slot and id settle ties.
    const sql = `SELECT block.*, COALESCE(users.name, users.email) AS updated_by_name
      FROM (SELECT * FROM playlist_hour_schedules WHERE ${condition} AND ${sought}) AS block
      LEFT JOIN users ON users.id = block.updated_by
      ORDER BY block.date_key, block.start_time, block.slot, block.id`;
    return this.db.prepare<unknown[], BlockRow>(sql).all(...values, ...given);
  }

  /**
   * Returns the id of the new row. The keys of block become column names in the SQL, so it must
   * carry nothing but columns of the table.
   */
  addBlock(owner: CalendarOwner, block: BlockColumns, editor: number): number {
    const columns = Object.entries({ ...ownerColumns(owner), ...block, updated_by: editor });
    const names = columns.map(([name]) => name).join(', ');
    const sql = `INSERT INTO playlist_hour_schedules (${names}) VALUES (${columns.map(() => '?').join(', ')})`;
    const values = columns.map(([, value]) => value);
    return this.room.growing(owner, () => Number(this.db.prepare(sql).run(...values).lastInsertRowid));
  }

  /** False when the calendar has no such booking. */
  updateBlock(owner: CalendarOwner, id: number, block: BlockColumns, editor: number): boolean {
    const { condition, values } = buildSchedulerWhere(owner);
    // Dropping undefined values, but not null, is what lets a left-out JSON column survive. With
    // updated_by added, the list of changes cannot be empty.
    const columns = Object.entries({ ...block, updated_by: editor }).filter(([, value]) => value !== undefined);
    const changes = columns.map(([name]) => `${name} = ?`).join(', ');
    const sql = `UPDATE playlist_hour_schedules SET ${changes}, updated_at = CURRENT_TIMESTAMP
      WHERE id = ? AND ${condition}`;
    const given = columns.map(([, value]) => value);
    // The values follow the placeholders: changes, id, owner. SQLite counts a matched row as
    // changed even if its values stay the same, so saving identical data still gives true.
    return this.room.growing(owner, () => this.db.prepare(sql).run(...given, id, ...values).changes > 0);
  }

  deleteBlock(owner: CalendarOwner, id: number): void {
    const { condition, values } = buildSchedulerWhere(owner);
    this.db.prepare(`DELETE FROM playlist_hour_schedules WHERE id = ? AND ${condition}`).run(id, ...values);
  }

  /**
   * Removes every booking of the calendar that starts on this day in this slot. One that began on
   * an earlier day and reaches into it stays.
   */
  deleteSlot(owner: CalendarOwner, dateKey: string, slot: number): void {
    const { condition, values } = buildSchedulerWhere(owner);
    const sql = `DELETE FROM playlist_hour_schedules WHERE date_key = ? AND slot = ? AND ${condition}`;
    this.db.prepare(sql).run(dateKey, slot, ...values);
  }

  teamName(teamId: number): string | null {
    const team = this.db.prepare<unknown[], { name: string }>('SELECT name FROM teams WHERE id = ?').get(teamId);
    return team?.name ?? null;
  }

  fallback(owner: CalendarOwner): FallbackRow | undefined {
    const { condition, values } = buildSchedulerWhere(owner);
    const sql = `SELECT * FROM playlist_scheduler_settings WHERE ${condition}`;
    return this.db.prepare<unknown[], FallbackRow>(sql).get(...values);
  }

  /**
   * The first save inserts the row, and a later one replaces all four fallback columns, also with
   * null.
   */
  saveFallback(owner: CalendarOwner, fallback: FallbackColumns, editor: number): void {
    // Nulls do not conflict with each other in a unique index, so the target has to be the column
    // that holds this owner's id.
    const conflict = owner.scopeType === 'team' ? 'team_id' : 'user_id';
    const sql = `INSERT INTO playlist_scheduler_settings
        (team_id, user_id, fallback_name, fallback_content_type, fallback_color, fallback_playlist_json, updated_by)
      VALUES (@team_id, @user_id, @fallback_name, @fallback_content_type, @fallback_color, @fallback_playlist_json,
        @updated_by)
      ON CONFLICT(${conflict}) DO UPDATE SET fallback_name = excluded.fallback_name,
        fallback_content_type = excluded.fallback_content_type, fallback_color = excluded.fallback_color,
        fallback_playlist_json = excluded.fallback_playlist_json, updated_by = excluded.updated_by,
        updated_at = CURRENT_TIMESTAMP`;
    const row = { ...ownerColumns(owner), ...fallback, updated_by: editor };
    this.room.growing(owner, () => this.db.prepare(sql).run(row));
  }
}
