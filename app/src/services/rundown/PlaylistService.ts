/*
 * Reads and edits rundowns kept as database rows. Most edits take one private path: resolve the
 * rundown for the account, run the work inside the repository's `changing`, then read the whole
 * rundown back as the answer. Rows are looked up by item_id, while updates, deletes and
 * assignments take the table's own id, so a lookup comes before such a write. A new row has its
 * place freed before it is inserted, and positions are normalized afterwards. Following a moved
 * source works differently: it walks the account's rundowns one by one and lets other work run in
 * between.
 */
import { randomInt, randomUUID } from 'node:crypto';
import { setImmediate } from 'node:timers/promises';
import { type NewsSuitePalette, validate } from '../../../shared/newsSuitePalette.ts';
import type { PlaylistItem } from '../../../shared/rundown.ts';
import type { Connection } from '../../database/connection.ts';
import { PlaylistRepository, type RundownRow } from '../../repositories/rundown/PlaylistRepository.ts';
import { refusal } from '../../utils/errors.ts';
import { asText, isRecord, numericReading, recordFromJson, recordOf } from '../../utils/looseValues.ts';
import { PLAYLIST_NOT_FOUND, WORKING_RUNDOWN } from './fileNames.ts';
import { NewsSuitePackageService } from './NewsSuitePackageService.ts';
import { parsePlacementValue, placementToString } from './placement.ts';
import { type RowData, storedItem } from './playlistItem.ts';
import { readRundown } from './readRundown.ts';
import { copyOf } from './rowCopy.ts';
import { changeOf, columnsOf, dataOfGivenRow, dataOfNewRow, type RowRequest, rowsWithIds } from './rowRequest.ts';
import { getStandardLogoPresetFromRows, isStandardLogoTemplate } from './standardLogos.ts';
import { changeGroupData, coupleRows, placesIn, releaseRows } from './timelineGroups.ts';

/**
 * A reference group has 1 to 101 rows; an empty list or one of 102 is refused before any rundown
 * is looked up.
 */
const LARGEST_REFERENCE_GROUP = 101;

/**
 * Null, undefined and also 0 stand for the working rundown, because `target` tests for a truthy
 * id.
 */
type RundownId = number | null | undefined;
type ItemId = unknown;
type ShownItem = { id: number; [field: string]: unknown };

/**
 * The operators' rundowns. A call works on the rundown it names or on the account's working one, never on
 * anything of another account, and answers with that whole rundown.
 */
export class PlaylistService {
  private readonly rows: PlaylistRepository;
  private readonly palettes: NewsSuitePackageService;

  constructor(db: Connection) {
    this.rows = new PlaylistRepository(db);
    this.palettes = new NewsSuitePackageService(db);
  }

  /**
   * Creates the working rundown on first need, so even a plain read through `getUserPlaylist` can
   * write to the database.
   */
  ensureDefaultPlaylist(userId: number): number {
    return (
      this.rows.findByName(userId, WORKING_RUNDOWN) ?? this.rows.create(userId, WORKING_RUNDOWN, 'Default playlist')
    );
  }

  /**
   * Throws a plain Error for a rundown that isn't the account's; `targetToRead` asks first, to
   * answer with a 404 instead.
   */
  ensureUserPlaylist(userId: number, playlistId: number): number {
    if (!this.rows.isOwned(userId, playlistId)) throw new Error(PLAYLIST_NOT_FOUND);
    return playlistId;
  }

  getUserPlaylist(userId: number): PlaylistItem[] {
    return this.read(this.ensureDefaultPlaylist(userId));
  }

  getPlaylistById(userId: number, playlistId: number): PlaylistItem[] {
    return this.read(this.ensureUserPlaylist(userId, playlistId));
  }

  getUserPlaylists(userId: number): { id: number; name: string; description: string | null }[] {
    return this.rows.listByName(userId);
  }

  /** The row as it stands on the desk, else as another rundown has it. */
  getItemById(userId: number, itemId: ItemId): Record<string, unknown> | null {
    // The working rundown is looked up but not created here: asking for an item leaves no new
    // rundown behind.
    const row = this.rows.rowOfUser(userId, itemId, this.rows.findByName(userId, WORKING_RUNDOWN));
    if (!row) return null;
    const { data, ...item } = storedItem(row);
    const placement = parsePlacementValue(row.placement);
    // Later keys win: data may replace a column's value or the parsed placement, but the id is
    // written last, so no key in data can hide it.
    return { ...item, itemId: row.item_id, placement, ...recordFromJson(data), id: row.item_id };
  }

  addItem(userId: number, request: RowRequest, playlistId?: RundownId): { item: ShownItem; playlist: PlaylistItem[] } {
    const rundown = this.target(userId, playlistId);
    const itemId = this.rows.changing(rundown, () => {
      const added = this.insert(rundown, request);
      // `insert` leaves bucket_id null whatever the request says, so joining the group is done
      // here, once the row exists.
      if (request.bucketId) {
        coupleRows(this.rows, rundown, [added], asText(request.bucketId), numericReading(request.bucketStartFloor));
      }
      this.rows.normalizePlaylistPositions(rundown);
      return added;
    });
    const { data, ...columns } = storedItem(this.find(rundown, itemId));
    const item = { ...columns, placement: placementToString(columns.placement), ...recordFromJson(data) };
    return { item, playlist: this.read(rundown) };
  }

  updateItem(userId: number, itemId: ItemId, updates: RowRequest, playlistId?: RundownId): PlaylistItem[] {
    return this.change(userId, playlistId, (rundown) => {
      const row = this.find(rundown, itemId);
      const { columns, data } = changeOf(updates);
      // Merges by top-level key, as the column holds one JSON text: stored {"a":1,"b":2} with a
      // change of {b: 3} becomes {"a":1,"b":3}. Writing the change alone would lose "a".
      if (Object.keys(data).length > 0) columns.data = JSON.stringify({ ...recordFromJson(row.data), ...data });
      // An update without columns or data writes nothing, though an unknown item has been refused
      // by then.
      if (Object.keys(columns).length > 0) this.rows.update(row.id, columns);
    });
  }

  deleteItem(userId: number, itemId: ItemId, playlistId?: RundownId): PlaylistItem[] {
    return this.change(userId, playlistId, (rundown) => this.rows.delete(this.find(rundown, itemId).id));
  }

  addReferenceBucket(
    userId: number,
    rows: unknown,
    playlistId?: RundownId,
  ): { playlist: PlaylistItem[]; bucketId: string } {
    if (!Array.isArray(rows) || rows.length === 0 || rows.length > LARGEST_REFERENCE_GROUP) {
      throw new Error('Invalid reference bucket.');
    }
    const bucketId = `reference-${randomUUID()}`;
    const playlist = this.change(userId, playlistId, (rundown) => {
      // All rows are checked before the first is inserted, so a bad fifth row is found before four
      // others are written.
      if (!rows.every(isReferenceRow)) throw new Error('Invalid reference timing.');
      for (const row of rows) {
        // `insert` answers with the item_id, but `assign` wants the table's id, hence the second
        // lookup. The group id has to follow the insert, which sets bucket_id to null.
        const itemId = this.insert(rundown, row);
        this.rows.assign(this.find(rundown, itemId).id, 'bucket_id', bucketId);
      }
      this.rows.normalizePlaylistPositions(rundown);
    });
    return { playlist, bucketId };
  }

  /**
   * Takes over the target's pool, or starts one named after the target's own id. Dropping 9 on 7,
   * which has no pool, gives both pool 7; dropping 4 on 9 afterwards gives 4 pool 7 as well. A
   * pool the dragged row had before is overwritten.
   */
  createOrJoinPool(
    userId: number,
    draggedId: ItemId,
    targetId: ItemId,
    playlistId?: RundownId,
  ): { poolId: unknown; playlist: PlaylistItem[] } {
    let poolId: unknown;
    const playlist = this.change(userId, playlistId, (rundown) => {
      // Both rows are looked up before either is written, so an unknown id on one side leaves the
      // other as it was.
      const dragged = this.find(rundown, draggedId);
      const target = this.find(rundown, targetId);
      poolId = target.pool_id || targetId;
      if (!target.pool_id) this.rows.assign(target.id, 'pool_id', poolId);
      this.rows.assign(dragged.id, 'pool_id', poolId);
    });
    return { poolId, playlist };
  }

  coupleItems(
    userId: number,
    itemIds: ItemId[],
    bucketId: string,
    playlistId?: RundownId,
    { minimumStartOffset }: { minimumStartOffset?: unknown } = {},
  ): PlaylistItem[] {
    return this.change(userId, playlistId, (rundown) =>
      coupleRows(this.rows, rundown, itemIds, bucketId, numericReading(minimumStartOffset)),
    );
  }

  updateBucketDuration(userId: number, bucketId: string, duration: number, playlistId?: RundownId): PlaylistItem[] {
    return this.change(userId, playlistId, (rundown) =>
      changeGroupData(this.rows, rundown, bucketId, (data) => ({ ...data, bucketDuration: duration })),
    );
  }

  /**
   * Changes just the keys that are present in `meta`: { collapsed: 0 } stores false and leaves the
   * name alone, while { name: '  ' } is trimmed to nothing and removes the name. A name that isn't
   * a string counts as emptied too.
   */
  updateBucketMeta(
    userId: number,
    bucketId: string,
    meta: { name?: unknown; collapsed?: unknown },
    playlistId?: RundownId,
  ): PlaylistItem[] {
    const name = typeof meta.name === 'string' ? meta.name.trim() : '';
    // A key that is undefined isn't written: that takes an emptied name away.
    const change = {
      ...('name' in meta && { bucketName: name || undefined }),
      ...('collapsed' in meta && { bucketCollapsed: Boolean(meta.collapsed) }),
    };
    return this.change(userId, playlistId, (rundown) =>
      changeGroupData(this.rows, rundown, bucketId, (data) => ({ ...data, ...change })),
    );
  }

  uncoupleItems(userId: number, bucketId: string, playlistId?: RundownId, itemIds?: ItemId[]): PlaylistItem[] {
    return this.change(userId, playlistId, (rundown) => releaseRows(this.rows, rundown, bucketId, itemIds));
  }

  /** All rundowns follow a file that was moved; tells whether any plays it. */
  followFile(userId: number, connectionId: number, from: string, to: string): Promise<boolean> {
    return this.inAllRundowns(userId, (rundown) => this.rows.moveFile(rundown, connectionId, from, to));
  }

  /** The same for a folder, given with its last separator. */
  followFolder(userId: number, connectionId: number, from: string, to: string): Promise<boolean> {
    return this.inAllRundowns(userId, (rundown) => this.rows.moveFolder(rundown, connectionId, from, to));
  }

  /** Who deletes a source and adds its folder anew finds the rows playing from it. */
  adoptRows(userId: number, connectionId: number, folder: string): Promise<boolean> {
    return this.inAllRundowns(userId, (rundown) => this.rows.adoptRows(rundown, connectionId, folder));
  }

  /** The working one comes first and last: meanwhile it may be saved, or another one opened. */
  private async inAllRundowns(userId: number, change: (rundown: number) => number): Promise<boolean> {
    const working = this.ensureDefaultPlaylist(userId);
    // The list is taken once, before the first pause; rundowns added during the walk are not in
    // it.
    const all = this.rows.listByName(userId).map(({ id }) => id);
    let rows = 0;
    // With 1 as the working rundown and 1, 2, 3 listed, the passes go 1, 1, 2, 3, 1. Counting a
    // row more than once does no harm, since the sum is only compared with 0.
    for (const rundown of [working, ...all, working]) {
      rows += change(rundown);
      // Gives the event loop a turn after each rundown, so an account with many doesn't hold up
      // other requests.
      await setImmediate();
    }
    return rows > 0;
  }

  getWorkingPalette(userId: number): NewsSuitePalette {
    return this.palettes.load(userId);
  }

  /** Replaces the working rundown and its palette. */
  importPlaylist(userId: number, playlist: unknown, newsSuitePalette: unknown = {}): PlaylistItem[] {
    const rundown = this.ensureDefaultPlaylist(userId);
    // The list, its ids and the palette are checked before `changing` starts, because the work
    // there begins by replacing what the operator has.
    if (!Array.isArray(playlist)) throw new Error('Invalid playlist format');
    const given = rowsWithIds(playlist);
    const palette = validate(newsSuitePalette);
    this.rows.changing(rundown, () => {
      this.palettes.save(userId, rundown, palette);
      this.rows.deleteRows(rundown);
      // The index becomes the position, so the order of the list is the order of the rundown. Ids
      // are kept as given, which lets a poolId that names another row still find it.
      for (const [position, row] of given.entries()) {
        const data = JSON.stringify(dataOfGivenRow(row));
        this.rows.insert({ ...columnsOf(row), playlist_id: rundown, item_id: row.id, data, position });
      }
    });
    return this.read(rundown);
  }

  reorderPlaylist(userId: number, order: ItemId[], playlistId?: RundownId): PlaylistItem[] {
    return this.change(userId, playlistId, (rundown) => {
      const rows = this.rows.rows(rundown);
      const places = placesIn(order, rows);
      for (const row of rows) {
        // Places are looked up by the id as text, so 7 and "7" mean the same row.
        const place = places.get(String(row.item_id));
        // Compared with undefined because 0 is a valid place. A row missing from the map keeps its
        // position until the normalizing below.
        if (place !== undefined) this.rows.setPosition(row.id, place);
      }
      this.rows.normalizePlaylistPositions(rundown);
    });
  }

  duplicateItem(
    userId: number,
    sourceId: ItemId,
    insertAfterId?: ItemId,
    playlistId?: RundownId,
    insertBeforeId?: ItemId,
    sourceSnapshot?: unknown,
  ): { itemId: number; item: PlaylistItem; playlist: PlaylistItem[] } {
    const itemId = this.generateUniqueItemId();
    const playlist = this.change(userId, playlistId, (rundown) => {
      const source = this.find(rundown, sourceId);
      // The row to insert before wins over the one to insert after, and the end is the last
      // resort. Since `??` stops at the first place found, room is made beside one row at most.
      const position =
        this.placeBeside(rundown, insertBeforeId, 'before') ??
        this.placeBeside(rundown, insertAfterId, 'after') ??
        this.rows.endPosition(rundown);
      // The copy is spread first, so the rundown, the new id and the new position replace whatever
      // it brings along.
      this.rows.insert({ ...copyOf(source, sourceSnapshot), playlist_id: rundown, item_id: itemId, position });
      this.rows.normalizePlaylistPositions(rundown);
    });
    return { itemId, item: storedItem(this.rows.rowOfUser(userId, itemId)!), playlist };
  }

  /** Unlike any id in use, and unlike one that was deleted a moment ago; exact as a 64-bit float. */
  generateUniqueItemId(): number {
    // Milliseconds times 1000 plus 0 to 999: at 1700000000000 the id lies between 1700000000000000
    // and 1700000000000999, well below 2^53, up to which a float holds each whole number exactly.
    const itemId = Date.now() * 1000 + randomInt(1000);
    return this.rows.itemIdIsTaken(itemId) ? this.generateUniqueItemId() : itemId;
  }

  /** The rundown that is named, else the working one. */
  private target(userId: number, playlistId: RundownId): number {
    return playlistId ? this.ensureUserPlaylist(userId, playlistId) : this.ensureDefaultPlaylist(userId);
  }

  /** The same for whoever only reads: to him a rundown of another account is none. */
  targetToRead(userId: number, playlistId: RundownId): number {
    if (playlistId && !this.rows.isOwned(userId, playlistId)) throw refusal('Playlist not found', 404);
    return this.target(userId, playlistId);
  }

  /**
   * The rundown is settled before the work starts, so a foreign one is refused with nothing
   * touched, and the answer is read after the work, so it shows the result.
   */
  private change(userId: number, playlistId: RundownId, work: (rundown: number) => void): PlaylistItem[] {
    const rundown = this.target(userId, playlistId);
    this.rows.changing(rundown, () => work(rundown));
    return this.read(rundown);
  }

  /**
   * Searches one rundown only, as a saved rundown and the working one can hold rows with the same
   * item_id.
   */
  private find(rundown: number, itemId: ItemId): RundownRow {
    const row = this.rows.row(rundown, itemId);
    if (!row) throw refusal('Item not found', 404);
    return row;
  }

  private insert(rundown: number, request: RowRequest): number {
    const logos = isStandardLogoTemplate(request.template) ? this.logoPreset(rundown) : {};
    // The request is spread last, so its own values win over the logo preset.
    const complete = { ...logos, ...request };
    const insertAt = recordOf(request.insertAt);
    // Whatever isn't 'before' counts as 'after', a missing side included.
    const side = insertAt.position === 'before' ? 'before' : 'after';
    const itemId = this.generateUniqueItemId();
    this.rows.insert({
      ...columnsOf(complete),
      playlist_id: rundown,
      item_id: itemId,
      bucket_id: null,
      data: JSON.stringify(dataOfNewRow(complete)),
      position: this.placeBeside(rundown, insertAt.targetId, side) ?? this.rows.endPosition(rundown),
    });
    return itemId;
  }

  private logoPreset(rundown: number): RowData {
    const rows = this.rows.rows(rundown).map((row) => ({ ...row, data: recordFromJson(row.data) }));
    // Rows without a position are put in front and the others keep their order: positions 0, null,
    // 1 are handed on as null, 0, 1.
    const unplaced = rows.filter((row) => row.position === null);
    return getStandardLogoPresetFromRows([...unplaced, ...rows.filter((row) => row.position !== null)]);
  }

  /** Frees the place beside a row; null when the rundown has no such row. */
  private placeBeside(rundown: number, anchorId: ItemId, side: 'before' | 'after'): number | null {
    const anchor = anchorId ? this.rows.row(rundown, anchorId) : undefined;
    if (!anchor) return null;
    // A row without a position has no neighbouring place yet, so positions are normalized and the
    // search starts again. This ends only because normalizing gives the anchor a position.
    if (anchor.position === null) {
      this.rows.normalizePlaylistPositions(rundown);
      return this.placeBeside(rundown, anchorId, side);
    }
    // Beside a row at 4, 'before' takes 4 and 'after' takes 5. Room has to be made before the
    // caller inserts there.
    const place = side === 'before' ? anchor.position : anchor.position + 1;
    this.rows.makeRoom(rundown, place);
    return place;
  }

  private read(rundown: number): PlaylistItem[] {
    return readRundown(this.rows, rundown);
  }
}

/**
 * Zero passes; negative numbers, NaN, Infinity and numbers sent as text such as "5" do not. Other
 * fields are not looked at here.
 */
function isReferenceRow(row: unknown): row is RowRequest {
  const isSeconds = (value: unknown) => typeof value === 'number' && Number.isFinite(value) && value >= 0;
  return isRecord(row) && typeof row.template === 'string' && isSeconds(row.duration) && isSeconds(row.startOffset);
}
