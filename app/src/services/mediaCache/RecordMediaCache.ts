import type { CopySettings, CopyStatus, RundownCopies } from '../../../shared/mediaCopies.ts';
import { cacheFolder } from '../../utils/files/cacheFolder.ts';
import type { TricasterConnection } from '../switchers/TricasterConnectionService.ts';
import { type CachedMediaHandle, CopyStore } from './CopyStore.ts';
import { checkSettings, readSettings, writeSettings } from './cacheSettings.ts';
import { GIB } from './clearing.ts';
import { Downloads, type PrepareOptions } from './Downloads.ts';
import { lendingFrom } from './lending.ts';
import { type PlaylistItem, RundownCopying } from './RundownCopying.ts';
import type { OpenSource } from './transfer.ts';

/** Local copies of media files, from which a show plays when their source is slow or out of reach. */
export class RecordMediaCache {
  readonly root: string;
  private readonly store: CopyStore;
  private readonly downloads: Downloads;
  private readonly rundowns: RundownCopying;
  /** A copy that its source confirms as current; in VPN mode, and while that is out of reach, any whole one. */
  readonly acquire: ReturnType<typeof lendingFrom>;

  constructor(service: { stream: OpenSource }, { root = cacheFolder('record-media') } = {}) {
    this.root = root;
    this.store = new CopyStore(root);
    this.downloads = new Downloads(this.store, service.stream);
    this.acquire = lendingFrom(this.store, service.stream);
    this.rundowns = new RundownCopying(this.store, this.downloads);
  }

  settings(): Promise<CopySettings> {
    return readSettings(this.root);
  }

  /** Without a VPN mode the stored one stays. Tells whether more is in use than the new limit allows. */
  async setLimit(limitGiB: unknown, vpnMode?: unknown): Promise<CopySettings & { pendingCleanup: boolean }> {
    const wanted = checkSettings(limitGiB, vpnMode);
    this.downloads.interrupt();
    return this.store.withMaintenance(async () => {
      const settings = { ...wanted, vpnMode: wanted.vpnMode ?? (await this.settings()).vpnMode };
      await writeSettings(this.root, settings);
      return { ...settings, pendingCleanup: (await this.store.evict()) > settings.limitGiB * GIB };
    });
  }

  async usage(): Promise<{ usedBytes: number; fileCount: number; pendingCount: number }> {
    const entries = await this.store.entries();
    const usedBytes = entries.reduce((sum, { size }) => sum + size, 0);
    return { usedBytes, fileCount: entries.length, pendingCount: this.downloads.pendingCount };
  }

  /** A whole copy, without asking its source. */
  acquireLocal(connection: TricasterConnection, mediaPath: string): Promise<CachedMediaHandle | null> {
    return this.store.acquireLocal({ connection, mediaPath });
  }

  /** Settles when the copy is here, or never will be. */
  prepare(connection: TricasterConnection, mediaPath: string, options?: PrepareOptions): Promise<void> {
    return this.downloads.prepare({ connection, mediaPath }, options);
  }

  preloadStatus(connection: TricasterConnection, mediaPath: string): Promise<CopyStatus> {
    return this.downloads.status({ connection, mediaPath });
  }

  control(connection: TricasterConnection, mediaPath: string, action: unknown): Promise<CopyStatus> {
    return this.downloads.control({ connection, mediaPath }, action);
  }

  /** Ends the downloads of a source that was deleted, or has another address or other credentials now. */
  stopOutdated(connectionId: number, current: TricasterConnection | undefined): void {
    this.downloads.stopOutdated(connectionId, current);
  }

  /** How many clips and sounds play. */
  get playouts(): number {
    return this.downloads.playouts.count;
  }

  /** Downloads wait until what this gives back was called. */
  beginPlayout(): () => void {
    return this.downloads.playouts.begin();
  }

  syncPlaylist(owner: string, items: PlaylistItem[]): RundownCopies {
    return this.rundowns.syncPlaylist(owner, items);
  }

  /** The last rundown that somebody fetched, as far as it has come. */
  syncJob(owner: string): RundownCopies | undefined {
    const job = this.rundowns.syncJobs.get(owner);
    return (
      job && {
        ...job,
        ...(job.state === 'downloading' && this.downloads.playouts.goFirst && { waitsForPlayout: true }),
      }
    );
  }
}
