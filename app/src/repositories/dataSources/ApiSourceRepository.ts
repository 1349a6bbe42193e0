/*
 * Keeps the HTTP data sources of users in one table, on top of what SourceTable offers. Creating
 * and changing a source are handed as callbacks to the AccountRoom, together with the id of the
 * owner, while listing, the name check and the fetch time go straight to the connection.
 */
import type { Connection } from '../../database/connection.ts';
import { AccountRoom } from '../AccountRoom.ts';
import { SourceTable } from '../SourceTable.ts';

/** An HTTP data source as it is stored. */
export interface ApiSource {
  id: number;
  team_id: number | null;
  user_id: number;
  name: string;
  url: string;
  auth: string | null;
  config: string | null;
  last_fetched: string | null;
  created_at: string;
  updated_at: string;
}

export class ApiSourceRepository extends SourceTable<ApiSource> {
  private readonly room: AccountRoom;

  constructor(db: Connection) {
    super(db, 'api_sources');
    this.room = new AccountRoom(db);
  }

  listByUser(userId: number): ApiSource[] {
    return this.db
      .prepare<unknown[], ApiSource>('SELECT * FROM api_sources WHERE user_id = ? ORDER BY name')
      .all(userId);
  }

  hasName(userId: number, name: string): boolean {
    return this.db.prepare('SELECT 1 FROM api_sources WHERE user_id = ? AND name = ?').get(userId, name) !== undefined;
  }

  create(source: Pick<ApiSource, 'user_id' | 'name' | 'url' | 'auth'>): number {
    const sql = 'INSERT INTO api_sources (user_id, name, url, auth) VALUES (@user_id, @name, @url, @auth)';
    // Nothing is inserted until the room calls this.
    const create = () => Number(this.db.prepare(sql).run(source).lastInsertRowid);
    return this.room.growing({ userId: source.user_id }, create);
  }

  /**
   * The owner is read from the stored row, since a change may come without user_id. An unknown id
   * gives false before the room is asked.
   */
  override update(id: number, change: Partial<ApiSource>): boolean {
    const source = this.find(id);
    return source !== undefined && this.room.growing({ userId: source.user_id }, () => super.update(id, change));
  }

  markFetched(id: number): void {
    this.db.prepare('UPDATE api_sources SET last_fetched = CURRENT_TIMESTAMP WHERE id = ?').run(id);
  }
}
