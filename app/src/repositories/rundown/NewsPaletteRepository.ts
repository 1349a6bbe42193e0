/*
 * Reads and stores the palette text kept in a playlist's row. Each statement also asks for the
 * user, so another account's playlist looks like none: undefined when read, false when stored. A
 * playlist without a palette is still found, with null in that column.
 */
import type { Connection } from '../../database/connection.ts';

interface StoredPalette {
  id: number;
  news_suite_palette: string | null;
}

export class NewsPaletteRepository {
  constructor(private readonly db: Connection) {}

  findById(userId: number, playlistId: number): StoredPalette | undefined {
    return this.db
      .prepare<unknown[], StoredPalette>('SELECT id, news_suite_palette FROM playlists WHERE id = ? AND user_id = ?')
      .get(playlistId, userId);
  }

  findByName(userId: number, name: string): StoredPalette | undefined {
    // Of several playlists with this name the lowest id answers, as in
    // PlaylistRepository.findByName.
    const sql = 'SELECT id, news_suite_palette FROM playlists WHERE user_id = ? AND name = ? ORDER BY id LIMIT 1';
    return this.db.prepare<unknown[], StoredPalette>(sql).get(userId, name);
  }

  store(userId: number, playlistId: number, palette: string): boolean {
    const sql = `UPDATE playlists SET news_suite_palette = ?, updated_at = CURRENT_TIMESTAMP
      WHERE id = ? AND user_id = ?`;
    return this.db.prepare(sql).run(palette, playlistId, userId).changes > 0;
  }
}
