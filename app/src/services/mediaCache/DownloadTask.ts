import type { CopyState } from '../../../shared/mediaCopies.ts';
import { LookProgress } from '../media/looks/LookProgress.ts';
import type { TricasterConnection } from '../switchers/TricasterConnectionService.ts';
import type { CopyMetadata } from './versions.ts';

/** What is here of a file that isn't whole yet. */
export interface PartialCopy {
  file: string;
  /** Bytes. */
  received: number;
  metadata: CopyMetadata;
  /** SHA-256 of the whole, where the source knows it. */
  checksum: string | undefined;
}

export interface Wish {
  connection: TricasterConnection;
  mediaPath: string;
}

/** One medium on its way to this disk, from its wish to its end. */
export class DownloadTask {
  /** Why its transfer ends before the file does; nothing when a playout cuts it, after which it goes on. */
  action: 'pause' | 'stop' | 'yield' | undefined;
  state: CopyState = 'queued';
  partial: PartialCopy | undefined;
  /** Of the look at the source's file, where only that tells its version. */
  readonly look = new LookProgress();
  /** All of it is here, but a clip that plays has its place: it is fetched no longer, and others are. */
  isWaiting = false;
  /** The file is being given its place. */
  committing = false;
  private transfer = new AbortController();
  settle!: { resolve: () => void; reject: (error: unknown) => void };
  /** Settles when the copy is here, or never will be. */
  readonly job = new Promise<void>((resolve, reject) => {
    this.settle = { resolve, reject };
  });

  constructor(
    readonly key: string,
    readonly wish: Wish,
    /** Fetched again, whatever is here: the copies that it replaces play until it is whole. */
    readonly reload: boolean,
    /** Goes first, and on while clips play. */
    public force: boolean,
  ) {
    this.job.catch(() => {}); // not everybody waits for it
  }

  /** Everything that it does until it is cut holds to this signal. */
  begin(): AbortSignal {
    this.transfer = new AbortController();
    return this.transfer.signal;
  }

  cut(): void {
    this.transfer.abort();
  }

  /** Percent of all that has to be read. */
  get progress(): number {
    const { look, partial } = this;
    const whole = look.expected + (partial?.metadata.info.size ?? look.expected);
    return whole && Math.min(99, Math.floor(((look.read + (partial?.received ?? 0)) / whole) * 100));
  }
}
