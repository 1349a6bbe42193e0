/*
 * Puts questions about the catalog to a worker thread and keeps the state of a scan and the
 * thumbnails on this side. Several methods only pass their input on. A scan takes longer:
 * `scanPool` marks it as running and returns at once, `runScan` waits for it and notes the end,
 * and its counts are read from memory that both threads share.
 */
import { realpath, stat } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import type { CatalogScanState, MediaCatalogItem, MediaCatalogStats } from '../../../shared/mediaCatalog.ts';
import type { Connection } from '../../database/connection.ts';
import { TaskThread } from '../../platform/TaskThread.ts';
import { messageOf } from '../../utils/errors.ts';
import { askFiles } from '../media/fileCalls.ts';
import { insidePool } from '../pool/insidePool.ts';
import type { MediaServerHostService } from '../pool/MediaServerHostService.ts';
import type { CatalogQuestion } from './CatalogListing.ts';
import type { PoolSource } from './items.ts';
import type { SharedSourceListing } from './syncSharedSource.ts';
import type { CatalogTasks, FormerSource } from './tasks.ts';
import { CatalogThumbnails } from './thumbnails.ts';
import { normalizeId } from './values.ts';

const SCRIPT = new URL('./catalog-worker.ts', import.meta.url);

/** The media of all sources in one list that can be searched. A thread of its own does the work. */
export class MediaCatalogService {
  private readonly thread: TaskThread<CatalogTasks>;
  private readonly thumbnails: CatalogThumbnails;
  /**
   * Index 0 is `scanned`, index 1 is `indexed`. Shared memory lets the counts be read here while
   * the task is still running, with no messages.
   */
  private readonly scanned = new Int32Array(new SharedArrayBuffer(2 * Int32Array.BYTES_PER_ELEMENT));
  /**
   * Replaced as a whole at the start and at the end of a scan; the two counts are added by
   * `scanState`.
   */
  private scan: Omit<CatalogScanState, 'scanned' | 'indexed'> = {
    running: false,
    startedAt: null,
    finishedAt: null,
    error: null,
  };

  constructor(
    db: Connection,
    private readonly poolHost: MediaServerHostService,
    dataFolder = join(tmpdir(), 'torva'),
  ) {
    // A connection can't be passed to another thread, so its name goes over and the thread opens
    // one itself.
    this.thread = new TaskThread(SCRIPT, { workerData: db.name, name: 'media catalog' });
    this.thumbnails = new CatalogThumbnails(join(dataFolder, 'cache/media-thumbnails'));
  }

  /** A `MediaCatalogAnswer` as JSON. */
  list(question: CatalogQuestion): Promise<string> {
    // The pool's connection is read anew for each question, so a change in it counts from the next
    // one on.
    return this.thread.ask('list', question, this.poolSource());
  }

  async stats(userId: unknown, teamId: unknown = null): Promise<MediaCatalogStats> {
    return { ...(await this.thread.ask('stats', userId, teamId)), scan: this.scanState() };
  }

  /** Null when there is no such item for whoever asks. */
  updateMetadata(itemId: unknown, userId: unknown, teamId: unknown, patch: unknown): Promise<MediaCatalogItem | null> {
    return this.thread.ask('updateMetadata', itemId, userId, teamId, patch, this.poolSource());
  }

  syncSharedSource(listing: SharedSourceListing): Promise<{ syncedItems: number; sourceKey: string }> {
    return this.thread.ask('syncSharedSource', listing);
  }

  /** The same for a `SharedSourceSnapshot` in the pieces of its JSON, which only the thread has the time to read. */
  syncSnapshot(userId: number, json: Uint8Array[]): Promise<{ syncedItems: number; sourceKey: string }> {
    return this.thread.handOver('syncSnapshot', userId, json);
  }

  /** After a connection was changed or deleted. */
  forgetSource({ id, user_id, name, url, source_type }: FormerSource): Promise<void> {
    // Only these five values go over, whatever else the given object carries.
    return this.thread.ask('forgetSource', { id, user_id, name, url, source_type });
  }

  /** Its media id. */
  async upsertFile(
    userId: number,
    teamId: number | null,
    relativePath: string,
    absolutePath: string,
    found?: { size: number; mtimeMs: number },
    source?: string,
    mediaId?: string,
    tags?: string[],
  ): Promise<string> {
    // Whoever has size and time already spares a look at the disk; without them a missing file
    // makes the call fail.
    const { size, mtimeMs } = found ?? (await stat(absolutePath));
    const file = { relativePath, absolutePath, size, mtimeMs, source, mediaId, tags };
    return this.thread.ask('saveFile', userId, teamId, file);
  }

  /** Looks through the pool's folder, unless somebody has begun it already. */
  scanPool(userId: number, teamId: number | null = null): { accepted: boolean; scan: CatalogScanState } {
    // Nothing is awaited between this test and the line that sets `running`, so two calls can't
    // both begin.
    if (this.scan.running) return { accepted: false, scan: this.scanState() };
    this.scan = { running: true, startedAt: new Date().toISOString(), finishedAt: null, error: null };
    void this.runScan(userId, teamId);
    return { accepted: true, scan: this.scanState() };
  }

  private async runScan(userId: number, teamId: number | null): Promise<void> {
    // The second handler turns a failure into text, so this promise, which nobody awaits, isn't
    // rejected by a failed scan.
    const error = await this.scanPoolNow(userId, teamId).then(() => null, messageOf);
    this.scan = { ...this.scan, running: false, finishedAt: new Date().toISOString(), error };
  }

  async scanPoolNow(userId: number, teamId: number | null = null): Promise<{ scanned: number; indexed: number }> {
    this.scanned.fill(0);
    const { poolPath } = await this.poolHost.getStatus(userId, teamId);
    const connectionId = this.poolSource()?.id ?? null;
    const scan = this.thread.ask('scanPool', { userId, teamId, poolPath, connectionId, counts: this.scanned });
    // The pool may be moved to another folder during a scan. Then an error no longer matters, and
    // the scan begins again with the new path and with counts from 0; without a move the error
    // goes to the caller.
    const hasMoved = () => this.poolHost.loadSettings().poolPath !== poolPath;
    await scan.catch((error) => {
      if (!hasMoved()) throw error;
    });
    if (hasMoved()) return this.scanPoolNow(userId, teamId);
    const { scanned, indexed } = this.scanState();
    return { scanned, indexed };
  }

  /** Null for what is no file in the pool. */
  async getThumbnailPath(itemId: unknown, userId: unknown, teamId: unknown = null): Promise<string | null> {
    const id = normalizeId(itemId);
    // An id that is empty after `normalizeId` isn't sent to the thread.
    const file = id && (await this.thread.ask('poolFile', id, userId, teamId));
    if (!file) return null;
    const { poolPath: root } = await this.poolHost.getStatus(userId, teamId);
    // A path outside the pool and a check that fails are both answered with null.
    if (!(await insidePool({ root }, file.path).catch(() => null))) return null;
    const [path, found] = await askFiles(root, () => Promise.all([realpath(file.path), stat(file.path)]));
    // Folders have no thumbnail. Spreading takes the plain values of the stat, such as `size`, and
    // not its methods.
    return found.isFile() ? this.thumbnails.pathOf({ ...found, root, path, mediaType: file.mediaType }) : null;
  }

  close(): Promise<void> {
    return this.thread.close();
  }

  private scanState(): CatalogScanState {
    const [scanned = 0, indexed = 0] = this.scanned;
    return { ...this.scan, scanned, indexed };
  }

  /**
   * Null without a connection. Otherwise the folder is an absolute path, with blanks around the
   * url removed.
   */
  private poolSource(): PoolSource | null {
    const connection = this.poolHost.getPoolConnection();
    return connection && { id: connection.id, name: connection.name, folder: resolve(connection.url.trim()) };
  }
}
