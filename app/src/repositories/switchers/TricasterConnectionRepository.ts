/*
 * Stores the connections to media sources and switchers in one table, on top of what SourceTable
 * offers. Single rows are read whole, with unknown_here worked out at that moment, while lists
 * leave out the credentials and the owner.
 */
import type { Connection } from '../../database/connection.ts';
import { SourceTable } from '../SourceTable.ts';

/** A media source or switcher as it is stored. */
export interface StoredConnection {
  id: number;
  team_id: number | null;
  user_id: number;
  name: string;
  url: string;
  auth: string | null;
  source_type: string | null;
  target_ddr: string | null;
  show_on_switcher: number;
  use_tricaster_media_player: number;
  use_ndi_video: number;
  /** Whoever entered this address was not at this computer. */
  chosen_elsewhere: number;
  /** Nor has anybody here a source with the same one: no share is opened there. */
  unknown_here: number;
  last_connected: string | null;
  created_at: string;
  updated_at: string;
}

export type ListedConnection = Omit<
  StoredConnection,
  'auth' | 'user_id' | 'team_id' | 'chosen_elsewhere' | 'unknown_here'
>;

/** What somebody enters of a connection. */
export type EnteredConnection = Pick<
  StoredConnection,
  | 'name'
  | 'url'
  | 'auth'
  | 'source_type'
  | 'target_ddr'
  | 'show_on_switcher'
  | 'use_tricaster_media_player'
  | 'use_ndi_video'
  | 'chosen_elsewhere'
>;

/**
 * Has to name the same columns as ListedConnection, since the compiler does not compare the SQL
 * with the type.
 */
const LISTED = `id, name, url, source_type, target_ddr, show_on_switcher, use_tricaster_media_player, use_ndi_video,
  last_connected, created_at, updated_at`;

export class TricasterConnectionRepository extends SourceTable<StoredConnection> {
  constructor(db: Connection) {
    super(db, 'tricaster_connections');
  }

  /**
   * The value of unknown_here is computed, not stored. It is 1 when this row was chosen elsewhere
   * and no row of any user with the same url and source_type was entered here; otherwise it is 0.
   * A null source_type equals nothing in SQL, so such a row finds no match.
   */
  override find(id: number): StoredConnection | undefined {
    return this.db
      .prepare<unknown[], StoredConnection>(
        `SELECT *, chosen_elsewhere AND NOT EXISTS (
           SELECT 1 FROM tricaster_connections AS here
           WHERE here.url = source.url AND here.source_type = source.source_type AND NOT here.chosen_elsewhere
         ) AS unknown_here
         FROM tricaster_connections AS source WHERE id = ?`,
      )
      .get(id);
  }

  /**
   * With a null teamId the list has the user's connections of every team and of none, unlike idOf,
   * where null means no team.
   */
  list(userId: number, teamId: number | null): ListedConnection[] {
    const inTeam = teamId === null ? '' : 'AND team_id = @teamId';
    return this.db
      .prepare<unknown[], ListedConnection>(
        `SELECT ${LISTED} FROM tricaster_connections WHERE user_id = @userId ${inTeam} ORDER BY name`,
      )
      .all(teamId === null ? { userId } : { userId, teamId });
  }

  /** The id of the account's source with this name, in the same team or likewise in none. */
  idOf(name: string, { user_id, team_id }: Pick<StoredConnection, 'user_id' | 'team_id'>): number | undefined {
    // IS also matches null with null, which = would not.
    return this.db
      .prepare<unknown[], number>(
        'SELECT id FROM tricaster_connections WHERE user_id = ? AND team_id IS ? AND name = ?',
      )
      .pluck()
      .get(user_id, team_id, name);
  }

  /**
   * Column names and placeholders both come from the keys of the object, so each key must be a
   * column of the table. Returns the new id.
   */
  create(connection: EnteredConnection & Pick<StoredConnection, 'user_id' | 'team_id'>): number {
    const columns = Object.keys(connection);
    const sql = `INSERT INTO tricaster_connections (${columns.join(', ')})
      VALUES (${columns.map((column) => `@${column}`).join(', ')})`;
    return Number(this.db.prepare(sql).run(connection).lastInsertRowid);
  }

  markConnected(id: number): void {
    this.db.prepare('UPDATE tricaster_connections SET last_connected = CURRENT_TIMESTAMP WHERE id = ?').run(id);
  }
}
