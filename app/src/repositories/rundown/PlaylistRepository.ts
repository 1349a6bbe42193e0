import { CLIP_TEMPLATE, MOST_ROWS } from '../../../shared/rundown.ts';
import { isDesktopRuntime } from '../../config/runtime.ts';
import type { Connection } from '../../database/connection.ts';
import { refusal } from '../../utils/errors.ts';
import { countValues } from '../../utils/looseValues.ts';
import { AccountRoom } from '../AccountRoom.ts';
import { movedFolder } from '../movedFolder.ts';

/** A rundown's row as it is stored. */
export interface RundownRow {
  id: number;
  item_id: number;
  template: string | null;
  placement: string | null;
  render_target: unknown;
  duration: unknown;
  fields: string | null;
  pool_id: number | null;
  bucket_id: string | null;
  data: string | null;
  position: number | null;
}

export type NewRundownRow = Omit<RundownRow, 'id' | 'item_id'> & { playlist_id: number; item_id: unknown };
type RowColumn = 'template' | 'placement' | 'render_target' | 'duration' | 'fields' | 'pool_id' | 'bucket_id' | 'data';
export type RowChange = Partial<Record<RowColumn, unknown>>;

/** On the hosted service. */
const MOST_BYTES = 10_000_000;

/** A desk and the saved rundown that follows it: what is opened or saved there was somewhere already. */
const ON_A_DESK = { bytes: 2 * MOST_BYTES };

/** Each row of an answer names its columns. */
const BYTES_OF_NAMES = 200;
const BYTES_OF_VALUE = 40;

/** On the hosted service none may grow beyond a limit; what is larger can shrink. */
export function refuseLargeRundown(bytes: number, before = 0): void {
  if (isDesktopRuntime() || bytes <= Math.max(before, MOST_BYTES)) return;
  throw refusal('This rundown is too large. Please divide it.', 413);
}

export function refuseManyRows(rows: number, before = 0): void {
  if (rows <= Math.max(before, MOST_ROWS)) return;
  throw refusal(`A rundown has ${MOST_ROWS} rows at most. Please divide it.`, 413);
}

const CONTENT = 'item_id, template, placement, render_target, duration, fields, pool_id, bucket_id, data, position';
const COLUMNS = `id, ${CONTENT}`;
const COPIED = `${CONTENT}, created_at, updated_at`;
const IS_CLIP = `playlist_id = @playlistId AND template = '${CLIP_TEMPLATE}' AND json_valid(data)`;
const SOURCE_OF_ROW = `CAST(json_extract(data, '$.connectionId') AS INTEGER)`;
const PLAYS_FROM_SOURCE = `${IS_CLIP} AND ${SOURCE_OF_ROW} = @connectionId`;
const FILE_OF_ROW = `ifnull(json_extract(data, '$.tricasterPath'), json_extract(data, '$.path'))`;
const RUNDOWN_ORDER = 'position IS NULL, position, created_at, id';

/** Rundowns and their rows. Every statement about a row names its rundown or its own key. */
export class PlaylistRepository {
  /** What the present change has brought so far, and how large the rundown was. */
  private arriving: { bytes: number; before: number } | undefined;

  private readonly room: AccountRoom;

  constructor(private readonly db: Connection) {
    this.room = new AccountRoom(db);
  }

  /** All of the work is stored or none; inside another transaction it becomes a part of that one. */
  inTransaction<Result>(work: () => Result): Result {
    return this.db.transaction(work)();
  }

  /** Changes a rundown's rows, and refuses what makes it too large. */
  changing<Result>(playlistId: number, work: () => Result): Result {
    return this.inTransaction(() => {
      const rows = this.countOf(playlistId);
      const result = isDesktopRuntime() ? work() : this.weighing(playlistId, work);
      refuseManyRows(this.countOf(playlistId), rows);
      return result;
    });
  }

  private countOf(playlistId: number): number {
    return this.value('SELECT count(*) FROM playlist_items WHERE playlist_id = ?', playlistId) ?? 0;
  }

  private weighing<Result>(playlistId: number, work: () => Result): Result {
    const before = this.sizeOf(playlistId);
    this.arriving = { bytes: 0, before };
    return this.room.growing(this.keeperOf(playlistId), () => {
      const result = work();
      const bytes = this.sizeOf(playlistId);
      refuseLargeRundown(bytes, before);
      this.db.prepare('UPDATE playlists SET bytes = ? WHERE id = ?').run(bytes, playlistId);
      return result;
    });
  }

  private keeperOf(playlistId: number): { userId: number } {
    return { userId: this.value('SELECT user_id FROM playlists WHERE id = ?', playlistId)! };
  }

  /** In bytes. Short values take as long to read as much longer texts, and count like them. */
  private sizeOf(playlistId: number): number {
    const lengths = CONTENT.split(', ').map((column) => `coalesce(octet_length(${column}), 0)`);
    const values = "coalesce(octet_length(data) - octet_length(replace(data, ',', '')), 0)";
    const size = `SELECT sum(${lengths.join(' + ')} + ${BYTES_OF_NAMES} + ${BYTES_OF_VALUE} * ${values})
      FROM playlist_items WHERE playlist_id = ?`;
    return this.value(size, playlistId) ?? 0;
  }

  findByName(userId: number, name: string): number | undefined {
    return this.value('SELECT id FROM playlists WHERE user_id = ? AND name = ? ORDER BY id LIMIT 1', userId, name);
  }

  isOwned(userId: number, playlistId: number): boolean {
    return this.value('SELECT 1 FROM playlists WHERE id = ? AND user_id = ?', playlistId, userId) !== undefined;
  }

  create(userId: number, name: string, description: string): number {
    const made = this.db.prepare('INSERT INTO playlists (user_id, name, description) VALUES (?, ?, ?)');
    return Number(made.run(userId, name, description).lastInsertRowid);
  }

  /** The working one everybody has, whatever else he keeps. */
  createSaved(userId: number, name: string, description: string): number {
    return this.room.growing({ userId }, () => this.create(userId, name, description));
  }

  listByName(userId: number): { id: number; name: string; description: string | null }[] {
    return this.list('SELECT id, name, description FROM playlists WHERE user_id = ? ORDER BY name', userId);
  }

  namesByLastChange(userId: number): string[] {
    const rows = this.list<{ name: string }>(
      'SELECT name FROM playlists WHERE user_id = ? ORDER BY updated_at DESC, id DESC',
      userId,
    );
    return rows.map((row) => row.name);
  }

  deleteByName(userId: number, name: string, { onlyIfEmpty }: { onlyIfEmpty: boolean }): number {
    const empty = 'AND NOT EXISTS (SELECT 1 FROM playlist_items WHERE playlist_id = playlists.id)';
    const sql = `DELETE FROM playlists WHERE user_id = ? AND name = ? ${onlyIfEmpty ? empty : ''}`;
    return this.db.prepare(sql).run(userId, name).changes;
  }

  isEmpty(playlistId: number): boolean {
    return this.value('SELECT 1 FROM playlist_items WHERE playlist_id = ? LIMIT 1', playlistId) === undefined;
  }

  /** Gives a rundown the rows and the palette of another. */
  copy(from: number, to: number): void {
    this.room.growing(this.keeperOf(to), () => this.replaceRows(from, to), ON_A_DESK);
  }

  private replaceRows(from: number, to: number): void {
    this.deleteRows(to);
    this.db
      .prepare(
        `INSERT INTO playlist_items (playlist_id, ${COPIED})
       SELECT ?, ${COPIED} FROM playlist_items WHERE playlist_id = ? ORDER BY id`,
      )
      .run(to, from);
    this.db
      .prepare(
        `UPDATE playlists SET updated_at = CURRENT_TIMESTAMP, (news_suite_palette, bytes) =
         (SELECT news_suite_palette, bytes FROM playlists WHERE id = ?) WHERE id = ?`,
      )
      .run(from, to);
  }

  /** Read as lists: a thousand records take the driver twice as long. */
  rows(playlistId: number): RundownRow[] {
    const sql = `SELECT ${COLUMNS} FROM playlist_items WHERE playlist_id = ? ORDER BY ${RUNDOWN_ORDER}`;
    return (this.db.prepare(sql).raw().all(playlistId) as RowValues[]).map(toRow);
  }

  groupRows(playlistId: number, bucketId: string): RundownRow[] {
    const sql = `SELECT ${COLUMNS} FROM playlist_items WHERE playlist_id = ? AND bucket_id = ? ORDER BY ${RUNDOWN_ORDER}`;
    return this.list(sql, playlistId, bucketId);
  }

  /** An imported rundown may hold an item id twice: then the older row answers to it. */
  row(playlistId: number, itemId: unknown): RundownRow | undefined {
    const sql = `SELECT ${COLUMNS} FROM playlist_items WHERE playlist_id = ? AND item_id = ? ORDER BY id LIMIT 1`;
    return this.db.prepare(sql).get(playlistId, asId(itemId)) as RundownRow | undefined;
  }

  /** Copies of a rundown have rows of the same ids, as they were when it was saved. */
  rowOfUser(userId: number, itemId: unknown, firstIn?: number): RundownRow | undefined {
    const sql = `SELECT ${COLUMNS} FROM playlist_items
      WHERE item_id = ? AND playlist_id IN (SELECT id FROM playlists WHERE user_id = ?)
      ORDER BY playlist_id IS NOT ?, id LIMIT 1`;
    return this.db.prepare(sql).get(asId(itemId), userId, firstIn ?? null) as RundownRow | undefined;
  }

  itemIdIsTaken(itemId: number): boolean {
    return this.value('SELECT 1 FROM playlist_items WHERE item_id = ? LIMIT 1', itemId) !== undefined;
  }

  insert(row: NewRundownRow): number {
    if (this.arriving) {
      // Thousands of large rows are refused before all of them are written.
      this.arriving.bytes += (row.data?.length ?? 0) + BYTES_OF_VALUE * countValues(row.data ?? '', MOST_BYTES);
      refuseLargeRundown(this.arriving.bytes, this.arriving.before);
    }
    const sql = `INSERT INTO playlist_items
      (playlist_id, item_id, template, placement, render_target, duration, fields, pool_id, bucket_id, data, position)
      VALUES (@playlist_id, @item_id, @template, @placement, @render_target, @duration, @fields, @pool_id, @bucket_id,
        @data, @position)`;
    return Number(this.db.prepare(sql).run(row).lastInsertRowid);
  }

  update(rowKey: number, change: RowChange): void {
    const columns = Object.keys(change).map((column) => `${column} = ?`);
    const sql = `UPDATE playlist_items SET ${[...columns, 'updated_at = CURRENT_TIMESTAMP'].join(', ')} WHERE id = ?`;
    this.db.prepare(sql).run(...Object.values(change), rowKey);
  }

  /** Gives the rows that play a file its new place; tells how many there are. */
  moveFile(playlistId: number, connectionId: number, from: string, to: string): number {
    const sql = `UPDATE playlist_items SET data = json_set(data, '$.tricasterPath', @to)
      WHERE ${PLAYS_FROM_SOURCE} AND ${FILE_OF_ROW} = @from`;
    return this.db.prepare(sql).run({ playlistId, connectionId, from, to }).changes;
  }

  /** The same for all files of a folder, which both end with a separator. */
  moveFolder(playlistId: number, connectionId: number, from: string, to: string): number {
    const { newPath, isInside } = movedFolder(FILE_OF_ROW);
    const sql = `UPDATE playlist_items SET data = json_set(data, '$.tricasterPath', ${newPath})
      WHERE ${PLAYS_FROM_SOURCE} AND ${isInside}`;
    return this.db.prepare(sql).run({ playlistId, connectionId, from, to }).changes;
  }

  /** Gives the rows whose source was deleted to one that has their files again; tells how many there are. */
  adoptRows(playlistId: number, connectionId: number, folder: string): number {
    const sql = `UPDATE playlist_items SET data = json_set(data, '$.connectionId', @connectionId)
      WHERE ${IS_CLIP} AND ${movedFolder(FILE_OF_ROW).isInside}
        AND ${SOURCE_OF_ROW} NOT IN (SELECT id FROM tricaster_connections)`;
    return this.db.prepare(sql).run({ playlistId, connectionId, from: folder }).changes;
  }

  /** Moves a row into a pool or group without counting as a change of the row itself. */
  assign(rowKey: number, column: 'pool_id' | 'bucket_id', value: unknown): void {
    this.db.prepare(`UPDATE playlist_items SET ${column} = ? WHERE id = ?`).run(value, rowKey);
  }

  delete(rowKey: number): void {
    this.db.prepare('DELETE FROM playlist_items WHERE id = ?').run(rowKey);
  }

  deleteRows(playlistId: number): void {
    this.db.prepare('DELETE FROM playlist_items WHERE playlist_id = ?').run(playlistId);
  }

  endPosition(playlistId: number): number {
    const last = this.value('SELECT MAX(position) FROM playlist_items WHERE playlist_id = ?', playlistId);
    return last === undefined || last === null ? 0 : last + 1;
  }

  /** Moves every row from this position on down by one. */
  makeRoom(playlistId: number, position: number): void {
    const sql = 'UPDATE playlist_items SET position = position + 1 WHERE playlist_id = ? AND position >= ?';
    this.db.prepare(sql).run(playlistId, position);
  }

  setPosition(rowKey: number, position: number): void {
    this.db.prepare('UPDATE playlist_items SET position = ? WHERE id = ?').run(position, rowKey);
  }

  /** Numbers the rows 0, 1, 2, … in rundown order and writes only those that change. */
  normalizePlaylistPositions(playlistId: number): void {
    if (this.isNumbered(playlistId)) return;
    this.db
      .prepare(
        `UPDATE playlist_items SET position = numbered.place
       FROM (SELECT id AS row_key, ROW_NUMBER() OVER (ORDER BY ${RUNDOWN_ORDER}) - 1 AS place
             FROM playlist_items WHERE playlist_id = ?) AS numbered
       WHERE playlist_items.id = numbered.row_key AND position IS NOT numbered.place`,
      )
      .run(playlistId);
  }

  /** Most rundowns are, after most changes, and it takes a quarter of the time to see it. */
  private isNumbered(playlistId: number): boolean {
    const sql = `SELECT COUNT(DISTINCT position) = COUNT(*) AND MIN(position) = 0 AND MAX(position) = COUNT(*) - 1
      FROM playlist_items WHERE playlist_id = ?`;
    return this.value(sql, playlistId) === 1;
  }

  /** Numbers the rows 0, 1, 2, … in the order of the given row keys. */
  writeOrder(rowKeys: number[]): void {
    this.db
      .prepare(
        `UPDATE playlist_items SET position = ordered.key FROM json_each(?) AS ordered
       WHERE playlist_items.id = ordered.value AND position IS NOT ordered.key`,
      )
      .run(JSON.stringify(rowKeys));
  }

  private value(sql: string, ...values: unknown[]): number | undefined {
    const row = this.db.prepare(sql).get(...values) as Record<string, number> | undefined;
    return row && Object.values(row)[0];
  }

  private list<Row>(sql: string, ...values: unknown[]): Row[] {
    return this.db.prepare(sql).all(...values) as Row[];
  }
}

type RowValues = RundownRow[keyof RundownRow][];

function toRow(values: RowValues): RundownRow {
  const [id, item_id, template, placement, render_target, duration, fields, pool_id, bucket_id, data, position] =
    values;
  const row = { id, item_id, template, placement, render_target, duration, fields, pool_id, bucket_id, data, position };
  return row as RundownRow;
}

/** What is neither number nor text names no row. */
function asId(itemId: unknown): unknown {
  return typeof itemId === 'number' || typeof itemId === 'string' ? itemId : null;
}
