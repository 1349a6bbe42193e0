import { EventEmitter, once } from 'node:events';
import { lstat, utimes } from 'node:fs/promises';
import { join } from 'node:path';
import type { RecordBounds } from '../../../shared/recordLibrary.ts';
import { messageOf } from '../../utils/errors.ts';
import { statIfThere } from '../../utils/files/onDisk.ts';
import { isRecord, recordOf } from '../../utils/looseValues.ts';
import { SerialQueue } from '../../utils/turns/SerialQueue.ts';
import { readJson, writeJson } from './cacheSettings.ts';
import { makeRoom, type Room } from './clearing.ts';
import { type Entry, entriesIn, prepareFolder, removeFile } from './folder.ts';
import { type CopyMetadata, filename, identity, isUsable, type Medium } from './versions.ts';

/** A copy that somebody reads. Until it is released, nothing removes or replaces it. */
export interface CachedMediaHandle {
  path: string;
  bounds: RecordBounds;
  size: number;
  release(): void;
}

/** The copies on this disk. What judges or changes them happens one thing after the other. */
export class CopyStore {
  /** Media whose copies stay while a rundown is fetched. */
  readonly syncProtection = new Set<string>();
  /** Media that are fetched again: their copies stay until then, and take no room from others. */
  readonly replaced = new Set<string>();
  /** How often each file is lent out. */
  readonly active = new Map<string, number>();
  private readonly returned = new EventEmitter();
  private readonly maintenance = new SerialQueue();
  private initializing: Promise<void> | undefined;
  private pendingCleanup = false;

  constructor(readonly root: string) {}

  /** Runs when everything that was asked for before is done. */
  async withMaintenance<Result>(action: () => Result | Promise<Result>): Promise<Result> {
    await this.init();
    return this.maintenance.run('', action);
  }

  init(): Promise<void> {
    this.initializing ??= prepareFolder(this.root).catch((error) => {
      this.initializing = undefined;
      throw error;
    });
    return this.initializing;
  }

  async entries(): Promise<Entry[]> {
    await this.init();
    return entriesIn(this.root);
  }

  /** Removes what was used longest ago until there is room; gives the bytes in use. For the maintenance only. */
  async evict(room: Partial<Room> = {}): Promise<number> {
    const { used, limit } = await makeRoom(this, { required: 0, ...room });
    this.pendingCleanup = used > limit;
    return used;
  }

  isLent(path: string): boolean {
    return this.active.has(path);
  }

  /** Runs as soon as nobody reads the copy that it replaces, and says so when it has to wait. */
  async whenReturned(
    path: string,
    { signal, replace, onWait }: { signal: AbortSignal; replace: () => Promise<void>; onWait: () => void },
  ): Promise<void> {
    for (let isDone = false; !isDone; ) {
      if (this.isLent(path)) {
        onWait();
        await once(this.returned, path, { signal });
      }
      isDone = await this.withMaintenance(async () => {
        signal.throwIfAborted();
        if (this.isLent(path)) return false;
        await replace();
        return true;
      });
    }
  }

  /** A whole copy, as far as this disk can tell. */
  async findLocal({ connection, mediaPath }: Medium): Promise<{ path: string; metadata: CopyMetadata } | null> {
    await this.init();
    const metadata = await this.metadataOf(identity(connection, mediaPath));
    if (!metadata) return null;
    const path = join(this.root, filename(connection, mediaPath, metadata.info));
    return (await isWhole(path, metadata.info.size)) ? { path, metadata } : null;
  }

  async acquireLocal(medium: Medium): Promise<CachedMediaHandle | null> {
    const found = await this.findLocal(medium);
    return found && this.acquireFile(found.path, found.metadata);
  }

  /** Lends a copy out if it is whole. */
  acquireFile(path: string, { info, bounds }: CopyMetadata): Promise<CachedMediaHandle | null> {
    return this.withMaintenance(async () => {
      if (!(await isWhole(path, info.size))) return null;
      const now = new Date();
      await utimes(path, now, now);
      this.active.set(path, (this.active.get(path) ?? 0) + 1);
      let isOut = true;
      const release = () => {
        if (isOut) this.giveBack(path);
        isOut = false;
      };
      return { path, bounds, size: info.size, release };
    });
  }

  private giveBack(path: string): void {
    const others = this.active.get(path)! - 1;
    if (others > 0) this.active.set(path, others);
    else {
      this.active.delete(path);
      this.returned.emit(path);
    }
    if (!this.pendingCleanup) return;
    this.withMaintenance(() => this.evict()).catch((error) => {
      console.warn('[RecordMediaCache] Cleanup failed:', messageOf(error));
    });
  }

  async metadataOf(key: string): Promise<CopyMetadata | null> {
    const stored = await readJson(this.metadataFile(key)).catch((error) => {
      if (error instanceof SyntaxError) return null;
      throw error;
    });
    return isMetadata(stored) ? stored : null;
  }

  async writeMetadata({ connection, mediaPath }: Medium, metadata: CopyMetadata): Promise<void> {
    await writeJson(this.metadataFile(identity(connection, mediaPath)), metadata);
  }

  removeMetadata(key: string): Promise<void> {
    return removeFile(this.metadataFile(key));
  }

  /** Removes the other versions of a medium; one that somebody reads goes when its room is needed. */
  async removeOthers({ connection, mediaPath }: Medium, current: string): Promise<void> {
    const key = identity(connection, mediaPath);
    const others = (await this.entries()).filter((entry) => entry.key === key && entry.file !== current);
    for (const { file } of others) if (!this.isLent(file)) await removeFile(file);
  }

  private metadataFile(key: string): string {
    return join(this.root, `${key}.json`);
  }
}

async function isWhole(path: string, size: number): Promise<boolean> {
  const found = await statIfThere(path, lstat);
  return Boolean(found?.isFile()) && found!.size === size;
}

function isMetadata(value: unknown): value is CopyMetadata {
  const { info, bounds } = recordOf(value);
  return isUsable(recordOf(info)) && isRecord(bounds) && isBounds(bounds);
}

const isBounds = ({ start, end }: Record<string, unknown>): boolean =>
  isSecond(start) && start >= 0 && (end === null || (isSecond(end) && end > start));

const isSecond = (value: unknown): value is number => typeof value === 'number' && Number.isFinite(value);
