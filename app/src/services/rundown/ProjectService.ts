/*
 * Saves, lists, loads and deletes rundowns under file-like names, with the database as the store.
 * Names pass through the helpers in fileNames.ts, so "Show" and "Show.json" reach the same
 * rundown. A save checks its input first, then replaces rows and palette together in one
 * transaction.
 */
import { mkdirSync } from 'node:fs';
import type { NewsSuitePalette } from '../../../shared/newsSuitePalette.ts';
import { validate } from '../../../shared/newsSuitePalette.ts';
import type { Connection } from '../../database/connection.ts';
import { PlaylistRepository, type RundownRow } from '../../repositories/rundown/PlaylistRepository.ts';
import { refusal } from '../../utils/errors.ts';
import { recordFromJson } from '../../utils/looseValues.ts';
import { fileOf, rundownNameOf, savedFileName } from './fileNames.ts';
import { NewsSuitePackageService } from './NewsSuitePackageService.ts';
import { parsePlacementValue } from './placement.ts';
import { storedItem } from './playlistItem.ts';
import { columnsOf, dataOfGivenRow, type RowRequest, rowsWithIds } from './rowRequest.ts';

/** Rundowns that an operator keeps under a name, beside the working one. */
export class ProjectService {
  private readonly rundowns: PlaylistRepository;
  private readonly palettes: NewsSuitePackageService;

  constructor(db: Connection, projectsFolder: string) {
    this.rundowns = new PlaylistRepository(db);
    this.palettes = new NewsSuitePackageService(db);
    // With `recursive`, parent folders are made too and an existing folder is no error.
    mkdirSync(projectsFolder, { recursive: true });
  }

  savePlaylist(userId: number, filename: string, rows: unknown, palette?: unknown): string {
    const file = savedFileName(filename);
    if (!Array.isArray(rows)) throw new Error('Playlist must be an array');
    const checked = rowsWithIds(rows);
    // Only an undefined palette falls back to the account's working one; null goes to `validate`
    // like any other value.
    const colours = palette === undefined ? this.palettes.load(userId) : validate(palette);
    this.rundowns.inTransaction(() => this.replace(userId, rundownNameOf(file), checked, colours));
    return file;
  }

  private replace(userId: number, name: string, rows: RowRequest[], colours: NewsSuitePalette): void {
    // Runs inside the transaction of `savePlaylist`, so a rundown created here goes again if a
    // later row is refused.
    const rundown = this.ensureRundown(userId, name);
    this.rundowns.changing(rundown, () => {
      this.rundowns.deleteRows(rundown);
      this.palettes.save(userId, rundown, colours);
      // Placements are stored as JSON, even plain text: 1,2,bottom-left is kept in quotes, which
      // `parsePlacementValue` takes off on loading. A missing one is stored as left 70, bottom 70.
      for (const [position, row] of rows.entries()) {
        this.rundowns.insert({
          ...columnsOf(row),
          placement: JSON.stringify(row.placement || parsePlacementValue(null)),
          playlist_id: rundown,
          item_id: row.id,
          data: JSON.stringify(dataOfGivenRow(row)),
          position,
        });
      }
    });
  }

  ensureRundown(userId: number, name: string): number {
    // Used only when the rundown is new; saving again keeps the first description.
    const description = `Saved playlist from ${new Date().toLocaleString()}`;
    return this.rundowns.findByName(userId, name) ?? this.rundowns.createSaved(userId, name, description);
  }

  listPlaylists(userId: number): string[] {
    return this.rundowns.namesByLastChange(userId).map(fileOf);
  }

  loadPlaylist(userId: number, filename: string): Record<string, unknown>[] {
    const rundown = this.rundowns.findByName(userId, rundownNameOf(filename));
    // An unknown name gives an empty list, the same answer as a rundown without rows.
    return rundown === undefined ? [] : this.rundowns.rows(rundown).map(savedItem);
  }

  /** Without such a rundown it is refused in the words of `missing`. */
  deletePlaylist(
    userId: number,
    filename: string,
    { onlyIfEmpty = false, missing = 'Playlist not found' } = {},
  ): boolean {
    const deleted = this.rundowns.deleteByName(userId, rundownNameOf(filename), { onlyIfEmpty });
    // With `onlyIfEmpty`, nothing deleted is a normal outcome and answers false.
    if (!deleted && !onlyIfEmpty) throw refusal(missing, 404);
    return deleted > 0;
  }
}

function savedItem(row: RundownRow): Record<string, unknown> {
  // The table's id and the position are left out: the order of the list carries the position, and
  // a later save numbers the rows anew.
  const { itemId, position, ...item } = storedItem(row);
  return { ...item, placement: parsePlacementValue(row.placement), ...recordFromJson(row.data), id: row.item_id };
}
