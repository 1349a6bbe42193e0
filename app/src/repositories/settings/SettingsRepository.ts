import type { Connection } from '../../database/connection.ts';
import { refusal } from '../../utils/errors.ts';
import { AccountRoom } from '../AccountRoom.ts';

type Owner = 'user' | 'team';

const MOST_CHARACTERS = 100_000;

/** Named settings of accounts and teams; each value is a text, most of them JSON. */
export class SettingsRepository {
  private readonly room: AccountRoom;

  constructor(private readonly db: Connection) {
    this.room = new AccountRoom(db);
  }

  get(owner: Owner, ownerId: number, key: string): string | null {
    const row = this.db
      .prepare<[number, string], { setting_value: string | null }>(
        `SELECT setting_value FROM ${owner}_settings WHERE ${owner}_id = ? AND setting_key = ?`,
      )
      .get(ownerId, key);
    return row?.setting_value ?? null;
  }

  /** What a page wants kept. A long value would hold up everybody else, whenever it is read or sent. */
  keep(userId: number, key: string, value: unknown): void {
    const text = JSON.stringify(value ?? null);
    if (text.length > MOST_CHARACTERS) throw refusal('These settings are too large', 413);
    this.room.growing({ userId }, () => this.set('user', userId, key, text));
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
