/*
 * Keeps what is known of media files, and the folders people made, by user and team. Lists are
 * read in two steps: ids settles which entries and their order, byIds loads the rows. Single files
 * are found, moved and deleted by connection, path and scope, whereas update takes the row's own
 * id. Both kinds of move clear the new place first, in one transaction with the change of path.
 */
import type { Connection } from '../../database/connection.ts';
import { movedFolder } from '../movedFolder.ts';

/** A file that the library knows, as it is stored. */
export interface StoredMedia {
  id: number;
  media_id: string | null;
  team_id: number | null;
  user_id: number;
  connection_id: number;
  path: string;
  name: string | null;
  virtual_folder: string | null;
  tags: string | null;
  /**
   * Among its values are 'discovered', 'uploaded', 'hidden' and 'missing'. It may be null, so
   * conditions on it go through ifnull.
   */
  source: string | null;
  size: number | null;
  mime_type: string | null;
  duration: number | null;
  created_at: string;
  updated_at: string;
  uploaded_at: string | null;
  /** Of its connection, where the question asks for it. */
  source_type?: string | null;
}

export type MediaColumns = Pick<
  StoredMedia,
  'media_id' | 'name' | 'virtual_folder' | 'tags' | 'source' | 'size' | 'mime_type' | 'duration' | 'uploaded_at'
>;

export interface StoredFolder {
  id: number;
  team_id: number | null;
  user_id: number;
  name: string;
  created_at: string;
  updated_at: string;
}

/** Whose entries: without a team, lists show those of all teams, and everything else means those of none. */
export interface LibraryScope {
  userId: number;
  teamId: number | null;
}

/**
 * With team 7 only rows of team 7 pass; rows without a team drop out, since NULL = 7 isn't true.
 */
const LISTED = '(@teamId IS NULL OR team_id = @teamId)';
/**
 * A null team becomes 0 on both sides, because NULL = NULL isn't true in SQL and a plain
 * comparison would find no entry without a team.
 */
const MATCHED = 'ifnull(team_id, 0) = ifnull(@teamId, 0)';

const ITEMS = 'tricaster_media_library_items';
const FOLDERS = 'tricaster_media_library_folders';

export class MediaLibraryRepository {
  constructor(private readonly db: Connection) {}

  /** By folder and name. */
  ids(scope: LibraryScope, includeMissing: boolean): number[] {
    // Without ifnull, entries whose source is null would vanish too, as NULL <> 'missing' isn't
    // true. Hidden ones are listed either way.
    const present = includeMissing ? '' : "AND ifnull(source, '') <> 'missing'";
    return this.db
      .prepare<unknown[], number>(
        `SELECT id FROM ${ITEMS} WHERE user_id = @userId AND ${LISTED} ${present}
         ORDER BY virtual_folder COLLATE NOCASE, name COLLATE NOCASE`,
      )
      .pluck()
      .all(scope);
  }

  /** In the order of the given ids. */
  byIds(ids: number[]): StoredMedia[] {
    // The ids travel as one JSON array, so the statement needs one parameter however many there
    // are. The key of json_each is the place in the array: [9, 4] gives row 9, then row 4. Ids
    // without a row are skipped, and the left join keeps files whose connection is gone, with a
    // null source_type.
    return this.db
      .prepare<unknown[], StoredMedia>(
        `SELECT item.*, source.source_type FROM json_each(?) AS wanted JOIN ${ITEMS} AS item ON item.id = wanted.value
         LEFT JOIN tricaster_connections AS source ON source.id = item.connection_id ORDER BY wanted.key`,
      )
      .all(JSON.stringify(ids));
  }

  find(scope: LibraryScope, connectionId: number, path: string): StoredMedia | undefined {
    // Should several rows match, the one changed last is taken. CURRENT_TIMESTAMP counts whole
    // seconds, so the higher id decides between equal times.
    return this.db
      .prepare<unknown[], StoredMedia>(
        `SELECT * FROM ${ITEMS} WHERE connection_id = @connectionId AND path = @path AND user_id = @userId AND ${MATCHED}
         ORDER BY updated_at DESC, id DESC LIMIT 1`,
      )
      .get({ ...scope, connectionId, path });
  }

  create({ userId, teamId }: LibraryScope, connectionId: number, path: string, media: MediaColumns): void {
    this.db
      .prepare(
        `INSERT INTO ${ITEMS} (media_id, team_id, user_id, connection_id, path, name, virtual_folder, tags, source, size,
           mime_type, duration, uploaded_at)
         VALUES (@media_id, @teamId, @userId, @connectionId, @path, @name, @virtual_folder, @tags, @source, @size,
           @mime_type, @duration, @uploaded_at)`,
      )
      .run({ ...media, userId, teamId, connectionId, path });
  }

  /** What is null of the file's own properties stays as it was. */
  update(id: number, media: MediaColumns): void {
    // A null size keeps the stored one, but a null name, folder, tags, source or media_id is
    // written as null: callers pass those complete.
    this.db
      .prepare(
        `UPDATE ${ITEMS} SET media_id = @media_id, name = @name, virtual_folder = @virtual_folder, tags = @tags,
           source = @source, size = ifnull(@size, size), mime_type = ifnull(@mime_type, mime_type),
           duration = ifnull(@duration, duration), uploaded_at = ifnull(@uploaded_at, uploaded_at),
           updated_at = CURRENT_TIMESTAMP WHERE id = @id`,
      )
      .run({ ...media, id });
  }

  /** What was known of an earlier file at the new place is gone. */
  move(scope: LibraryScope, connectionId: number, from: string, to: string): void {
    const sql = `UPDATE ${ITEMS} SET path = @to, updated_at = CURRENT_TIMESTAMP
      WHERE connection_id = @connectionId AND path = @from AND user_id = @userId AND ${MATCHED}`;
    this.db.transaction(() => {
      this.delete(scope, connectionId, to);
      this.db.prepare(sql).run({ ...scope, connectionId, from, to });
    })();
  }

  /** The same for all files of a folder. */
  moveFolder(connectionId: number, from: string, to: string): void {
    // From 'old/' to 'new/', the path 'old/a.mp4' keeps what follows its first 4 characters and
    // becomes 'new/a.mp4'. No scope is asked for, so the entries of all users and teams on this
    // connection move.
    const { newPath, isInside } = movedFolder('path');
    const moved = `connection_id = @connectionId AND ${isInside}`;
    const earlier = `connection_id = @connectionId AND path IN (SELECT ${newPath} FROM ${ITEMS} WHERE ${moved})`;
    this.db.transaction(() => {
      // The delete must run first: it works out the paths to clear from rows that still lie in the
      // old folder. Other files already in the new folder stay.
      for (const sql of [
        `DELETE FROM ${ITEMS} WHERE ${earlier}`,
        `UPDATE ${ITEMS} SET path = ${newPath} WHERE ${moved}`,
      ])
        this.db.prepare(sql).run({ connectionId, from, to });
    })();
  }

  delete(scope: LibraryScope, connectionId: number, path: string): boolean {
    const sql = `DELETE FROM ${ITEMS}
      WHERE connection_id = @connectionId AND path = @path AND user_id = @userId AND ${MATCHED}`;
    return this.db.prepare(sql).run({ ...scope, connectionId, path }).changes > 0;
  }

  /** The collections of everything that people see. */
  collectionsInUse(scope: LibraryScope): string[] {
    // The last condition drops null folders as well as empty ones. The result has no set order.
    return this.db
      .prepare<unknown[], string>(
        `SELECT DISTINCT virtual_folder FROM ${ITEMS} WHERE user_id = @userId AND ${LISTED}
         AND ifnull(source, '') NOT IN ('hidden', 'missing') AND virtual_folder <> ''`,
      )
      .pluck()
      .all(scope);
  }

  folders(scope: LibraryScope): StoredFolder[] {
    return this.db
      .prepare<unknown[], StoredFolder>(
        `SELECT * FROM ${FOLDERS} WHERE user_id = @userId AND ${LISTED} ORDER BY name COLLATE NOCASE`,
      )
      .all(scope);
  }

  matchingFolders(scope: LibraryScope): StoredFolder[] {
    // Unlike folders, this keeps strictly to the scope's team, and the latest change comes first.
    return this.db
      .prepare<unknown[], StoredFolder>(
        `SELECT * FROM ${FOLDERS} WHERE user_id = @userId AND ${MATCHED} ORDER BY updated_at DESC, id DESC`,
      )
      .all(scope);
  }

  createFolder({ userId, teamId }: LibraryScope, name: string): number {
    const sql = `INSERT INTO ${FOLDERS} (team_id, user_id, name) VALUES (?, ?, ?)`;
    return Number(this.db.prepare(sql).run(teamId, userId, name).lastInsertRowid);
  }

  renameFolder(id: number, name: string): void {
    // Only the folder's own row is written; the virtual_folder of the items stays as it is.
    this.db.prepare(`UPDATE ${FOLDERS} SET name = ?, updated_at = CURRENT_TIMESTAMP WHERE id = ?`).run(name, id);
  }

  deleteFolder(id: number): void {
    this.db.prepare(`DELETE FROM ${FOLDERS} WHERE id = ?`).run(id);
  }
}
