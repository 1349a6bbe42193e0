/*
 * Copies the media of one rundown at a time in the background and reports progress through a job
 * object. The caller gets that object at once, and the running copy keeps changing it, so syncJobs
 * shows the same state. While the copy runs, the media's keys stand in the store's syncProtection.
 * On success they go into the pins under their owner, which take over keeping the copies.
 */
import type { RundownCopies } from '../../../shared/mediaCopies.ts';
import { messageOf, refusal } from '../../utils/errors.ts';
import { failureText } from '../switchers/networkDiagnostics.ts';
import type { CopyStore } from './CopyStore.ts';
import { readPins, writePins } from './cacheSettings.ts';
import type { Downloads } from './Downloads.ts';
import type { Wish } from './DownloadTask.ts';
import { identity } from './versions.ts';

const MOST_MEDIA = 1000;

export interface PlaylistItem extends Wish {
  /** As the operator knows it. */
  name: string;
}

/** Fetches all media of a rundown, one rundown at a time, and keeps them until its owner fetches the next. */
export class RundownCopying {
  /** The last rundown of each owner, as far as it has come. */
  readonly syncJobs = new Map<string, RundownCopies>();

  constructor(
    private readonly store: CopyStore,
    private readonly downloads: Downloads,
  ) {}

  /**
   * No await stands between the check and the new entry in syncJobs, so two calls can't both get
   * through. A refusal leaves the owner's last job in place.
   */
  syncPlaylist(owner: string, items: PlaylistItem[]): RundownCopies {
    if ([...this.syncJobs.values()].some(({ state }) => state === 'queued' || state === 'downloading')) {
      throw refusal('Another playlist is already syncing to the local drive', 409);
    }
    // Items with the same identity count once: three items of which two share a medium give a
    // total of 2.
    const media = new Map(items.map((item) => [identity(item.connection, item.mediaPath), item]));
    if (media.size < 1 || media.size > MOST_MEDIA) {
      throw refusal(`Select between 1 and ${MOST_MEDIA} media files to sync`);
    }
    const job: RundownCopies = { state: 'queued', total: media.size, completed: 0 };
    this.syncJobs.set(owner, job);
    void this.run(owner, job, media);
    return job;
  }

  private async run(owner: string, job: RundownCopies, media: Map<string, PlaylistItem>): Promise<void> {
    const { store } = this;
    try {
      await store.withMaintenance(() => {
        for (const key of media.keys()) store.syncProtection.add(key);
      });
      job.state = 'downloading';
      for (const item of media.values()) {
        job.current = nameOf(item);
        await this.downloads.prepare(item);
        if (!(await this.isUsable(item))) throw new Error('Local copy could not be verified');
        job.completed += 1;
      }
      // An early copy may have gone while later ones were fetched, so all are looked at again
      // before they are pinned.
      for (const item of media.values()) {
        job.current = nameOf(item);
        if (!(await this.isUsable(item))) throw new Error('Local copy is no longer available');
      }
      // Pins come before the finally block clears syncProtection; the other way round, the copies
      // would be unprotected in between.
      await store.withMaintenance(() => this.pin(owner, [...media.keys()]));
      delete job.current;
      job.state = 'complete';
    } catch (error) {
      job.error = [job.current, failureText(error)].filter(Boolean).join(': ');
      job.state = 'failed';
      console.warn('[RecordMediaCache] Playlist sync failed:', messageOf(error));
    } finally {
      // Nobody awaits run, so a failure here is swallowed rather than left as an unhandled
      // rejection.
      await store.withMaintenance(() => store.syncProtection.clear()).catch(() => {});
    }
  }

  private async isUsable(item: PlaylistItem): Promise<boolean> {
    const copy = await this.store.acquireLocal(item);
    copy?.release();
    return copy !== null;
  }

  private async pin(owner: string, keys: string[]): Promise<void> {
    const { root } = this.store;
    // what can't be read is written anew
    const pins = await readPins(root).catch(() => ({}));
    await writePins(root, { ...pins, [owner]: keys });
  }
}

const nameOf = ({ name, mediaPath }: PlaylistItem) => name || mediaPath;
