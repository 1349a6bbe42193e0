import type { Connection } from '../../database/connection.ts';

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

export class ApiSourceRepository {
  constructor(private readonly db: Connection) {}

  listByUser(userId: number): ApiSource[] {
    return this.db
      .prepare<unknown[], ApiSource>('SELECT * FROM api_sources WHERE user_id = ? ORDER BY name')
      .all(userId);
  }

  find(id: number): ApiSource | undefined {
    return this.db.prepare<unknown[], ApiSource>('SELECT * FROM api_sources WHERE id = ?').get(id);
  }

  hasName(userId: number, name: string): boolean {
    return this.db.prepare('SELECT 1 FROM api_sources WHERE user_id = ? AND name = ?').get(userId, name) !== undefined;
  }

  create(source: Pick<ApiSource, 'user_id' | 'name' | 'url' | 'auth'>): number {
    const sql = 'INSERT INTO api_sources (user_id, name, url, auth) VALUES (@user_id, @name, @url, @auth)';
    return Number(this.db.prepare(sql).run(source).lastInsertRowid);
  }

  /** Changes the given columns; true when there is such a source. */
  update(id: number, change: Partial<Pick<ApiSource, 'name' | 'url' | 'auth' | 'config'>>): boolean {
    const columns = Object.keys(change).map((column) => `${column} = ?`);
    const sql = `UPDATE api_sources SET ${columns.join(', ')}, updated_at = CURRENT_TIMESTAMP WHERE id = ?`;
    return this.db.prepare(sql).run(...Object.values(change), id).changes > 0;
  }

  delete(id: number): boolean {
    return this.db.prepare('DELETE FROM api_sources WHERE id = ?').run(id).changes > 0;
  }

  markFetched(id: number): void {
    this.db.prepare('UPDATE api_sources SET last_fetched = CURRENT_TIMESTAMP WHERE id = ?').run(id);
  }

  withSecret(): { id: number; secret: string }[] {
    return this.db
      .prepare<unknown[], { id: number; secret: string }>(
        'SELECT id, auth AS secret FROM api_sources WHERE auth IS NOT NULL',
      )
      .all();
  }

  replaceSecret(id: number, auth: string): void {
    this.db.prepare('UPDATE api_sources SET auth = ? WHERE id = ?').run(auth, id);
  }
}
