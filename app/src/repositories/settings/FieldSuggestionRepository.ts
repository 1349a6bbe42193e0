/*
 * Keeps the latest text for each combination of user, template and field. A save goes through
 * writeForUser and AccountRoom.growing, and afterwards forgetOldest removes the rows beyond
 * MOST_KEPT, least recently saved first.
 */
import type { Connection } from '../../database/connection.ts';
import { GUEST_USER_ID, writeForUser } from '../../database/guestRows.ts';
import { AccountRoom } from '../AccountRoom.ts';

/** Of one template, and of all for guests: anybody may be one. The oldest make room for what comes next. */
const MOST_KEPT = 200;

/** One remembered text for each field of a template. */
export class FieldSuggestionRepository {
  private readonly room: AccountRoom;

  constructor(private readonly db: Connection) {
    this.room = new AccountRoom(db);
  }

  /**
   * Texts by field name; an empty object when nothing is kept.
   */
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
    const save = () => upsert.run(userId, template, field, text);
    writeForUser(this.db, userId, () => this.room.growing({ userId }, save));
    // Null drops the template from the condition, so the guests' limit spans all templates
    // together.
    this.forgetOldest(userId, userId === GUEST_USER_ID ? null : template);
  }

  /**
   * LIMIT -1 means no limit, so OFFSET skips the 200 newest rows and the rest is deleted: of 203
   * rows the 3 oldest go. Saving a text again renews updated_at and so protects it. The id decides
   * between rows of the same second.
   */
  private forgetOldest(userId: number, template: string | null): void {
    this.db
      .prepare(
        `DELETE FROM user_field_suggestions WHERE id IN
        (SELECT id FROM user_field_suggestions WHERE user_id = @userId ${template === null ? '' : 'AND template = @template'}
        ORDER BY updated_at DESC, id DESC LIMIT -1 OFFSET ${MOST_KEPT})`,
      )
      .run({ userId, template });
  }

  delete(userId: number, template: string, field: string): void {
    this.db
      .prepare('DELETE FROM user_field_suggestions WHERE user_id = ? AND template = ? AND field_name = ?')
      .run(userId, template, field);
  }
}
