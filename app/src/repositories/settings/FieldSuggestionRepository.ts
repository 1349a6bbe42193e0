import type { Connection } from '../../database/connection.ts';
import { GUEST_USER_ID, writeForUser } from '../../database/guestRows.ts';

/** Anybody may be a guest: what they leave behind makes room for what comes next. */
const MOST_OF_GUESTS = 200;

/** One remembered text for each field of a template. */
export class FieldSuggestionRepository {
  constructor(private readonly db: Connection) {}

  of(userId: number, template: string): Record<string, string> {
    const rows = this.db
      .prepare<[number, string], { field_name: string; suggestion_text: string }>(
        'SELECT field_name, suggestion_text FROM user_field_suggestions WHERE user_id = ? AND template = ?',
      )
      .all(userId, template);
    return Object.fromEntries(rows.map((row) => [row.field_name, row.suggestion_text]));
  }

  save(userId: number, template: string, field: string, text: string): void {
    const upsert = this.db.prepare(
      `INSERT INTO user_field_suggestions (user_id, template, field_name, suggestion_text) VALUES (?, ?, ?, ?)
      ON CONFLICT (user_id, template, field_name) DO UPDATE
      SET suggestion_text = excluded.suggestion_text, updated_at = CURRENT_TIMESTAMP`,
    );
    writeForUser(this.db, userId, () => upsert.run(userId, template, field, text));
    if (userId === GUEST_USER_ID) this.forgetOldest(MOST_OF_GUESTS);
  }

  private forgetOldest(kept: number): void {
    this.db
      .prepare(
        `DELETE FROM user_field_suggestions WHERE id IN
        (SELECT id FROM user_field_suggestions WHERE user_id = ? ORDER BY updated_at DESC, id DESC LIMIT -1 OFFSET ?)`,
      )
      .run(GUEST_USER_ID, kept);
  }

  delete(userId: number, template: string, field: string): void {
    this.db
      .prepare('DELETE FROM user_field_suggestions WHERE user_id = ? AND template = ? AND field_name = ?')
      .run(userId, template, field);
  }
}
