import type { Connection } from '../database/connection.ts';

/** A table of things elsewhere that an account has entered, each with its credentials in `auth`. */
export class SourceTable<Row extends { id: number; auth: string | null }> {
  constructor(
    protected readonly db: Connection,
    private readonly table: 'api_sources' | 'tricaster_connections',
  ) {}

  find(id: number): Row | undefined {
    return this.db.prepare<unknown[], Row>(`SELECT * FROM ${this.table} WHERE id = ?`).get(id);
  }

  /** Changes the given columns; true when there is such a row. */
  update(id: number, change: Partial<Row>): boolean {
    const columns = Object.keys(change).map((column) => `${column} = ?`);
    const sql = `UPDATE ${this.table} SET ${columns.join(', ')}, updated_at = CURRENT_TIMESTAMP WHERE id = ?`;
    return this.db.prepare(sql).run(...Object.values(change), id).changes > 0;
  }

  delete(id: number): boolean {
    return this.db.prepare(`DELETE FROM ${this.table} WHERE id = ?`).run(id).changes > 0;
  }

  withSecret(): { id: number; secret: string }[] {
    return this.db
      .prepare<unknown[], { id: number; secret: string }>(
        `SELECT id, auth AS secret FROM ${this.table} WHERE auth IS NOT NULL`,
      )
      .all();
  }

  replaceSecret(id: number, auth: string): void {
    this.db.prepare(`UPDATE ${this.table} SET auth = ? WHERE id = ?`).run(auth, id);
  }
}
