import type { Connection } from '../../database/connection.ts';

type Owner = 'user' | 'team';

/** Named settings of accounts and teams; each value is a text, most of them JSON. */
export class SettingsRepository {
  constructor(private readonly db: Connection) {}

  get(owner: Owner, ownerId: number, key: string): string | null {
    const row = this.db
      .prepare<[number, string], { setting_value: string | null }>(
        `SELECT setting_value FROM ${owner}_settings WHERE ${owner}_id = ? AND setting_key = ?`,
      )
      .get(ownerId, key);
    return row?.setting_value ?? null;
  }

  set(owner: Owner, ownerId: number, key: string, value: string | null): void {
    this.db
      .prepare(
        `INSERT INTO ${owner}_settings (${owner}_id, setting_key, setting_value) VALUES (?, ?, ?)
        ON CONFLICT (${owner}_id, setting_key)
        DO UPDATE SET setting_value = excluded.setting_value, updated_at = CURRENT_TIMESTAMP`,
      )
      .run(ownerId, key, value);
  }

  remove(owner: Owner, ownerId: number, key: string): void {
    this.db.prepare(`DELETE FROM ${owner}_settings WHERE ${owner}_id = ? AND setting_key = ?`).run(ownerId, key);
  }
}
