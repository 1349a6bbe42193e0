/*
 * Stores the bytes of one logo for each user and type in the database. A save replaces the earlier
 * logo of that type, going through writeForUser and AccountRoom.growing.
 */
import type { Connection } from '../../database/connection.ts';
import { writeForUser } from '../../database/guestRows.ts';
import { AccountRoom } from '../AccountRoom.ts';

export type LogoType = 'white' | 'rgb';

export interface LogoRow {
  data: Buffer;
  mime_type: string;
}

export class LogoRepository {
  private readonly room: AccountRoom;

  constructor(private readonly db: Connection) {
    this.room = new AccountRoom(db);
  }

  /**
   * A row with empty data counts as no logo and gives undefined.
   */
  find(userId: number, type: LogoType): LogoRow | undefined {
    return this.db
      .prepare<[number, LogoType], LogoRow>(
        'SELECT data, mime_type FROM user_logos WHERE user_id = ? AND logo_type = ? AND length(data) > 0',
      )
      .get(userId, type);
  }

  /**
   * The type is stored as image/png whatever is passed, so data has to be a PNG.
   */
  save(userId: number, type: LogoType, data: Buffer): void {
    const upsert = this.db.prepare(
      `INSERT INTO user_logos (user_id, logo_type, data, mime_type) VALUES (?, ?, ?, 'image/png')
      ON CONFLICT (user_id, logo_type) DO UPDATE
      SET data = excluded.data, mime_type = excluded.mime_type, updated_at = CURRENT_TIMESTAMP`,
    );
    writeForUser(this.db, userId, () => this.room.growing({ userId }, () => upsert.run(userId, type, data)));
  }

  delete(userId: number, type: LogoType): void {
    this.db.prepare('DELETE FROM user_logos WHERE user_id = ? AND logo_type = ?').run(userId, type);
  }
}
