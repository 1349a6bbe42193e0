import { realpath } from 'node:fs/promises';
import { volumeOf } from '../../utils/files/volumeOf.ts';

interface Limits {
  /** Calls that may wait for a disk at the same time: of one folder, of all folders on one share, and of all together. */
  ofFolder: number;
  ofVolume: number;
  ofAll: number;
}

/** Node's own default is four. */
const THREADS = Number(process.env.UV_THREADPOOL_SIZE) || 4;
const OF_FOLDER = 2;
/**
 * Half of the threads can be held by names that no server answers for, so that an eighth is always free. Beside a folder
 * that hangs, another one on its disk still has its turn.
 */
const SPARING: Limits = {
  ofFolder: OF_FOLDER,
  ofVolume: Math.max(OF_FOLDER + 1, Math.floor(THREADS / 8)),
  ofAll: Math.max(OF_FOLDER + 1, Math.floor((THREADS * 3) / 8)),
};

/**
 * Calls to files in folders that may hang. Each holds one of the few threads that read all files, the server's own among
 * them, until its disk answers. So folders take turns, and those of one share have few threads together.
 */
export class FileTurns {
  /** By folder; the one whose turn is next stands first. */
  private readonly waiting = new Map<string, (() => Promise<void>)[]>();
  /** Where the folders really lie, also those behind links. Known once they have answered. */
  private readonly places = new Map<string, string>();
  private readonly busy = new Map<string, number>();
  private all = 0;

  constructor(
    private readonly limits = SPARING,
    private readonly volume = volumeOf,
  ) {}

  run<Result>(folder: string, call: () => Promise<Result>): Promise<Result> {
    return new Promise((resolve, reject) => {
      const calls = this.waiting.get(folder) ?? [];
      calls.push(async () => {
        try {
          resolve(await call());
        } catch (error) {
          reject(error);
        }
      });
      this.waiting.set(folder, calls);
      this.begin();
    });
  }

  private begin(): void {
    // One that has more to do comes again behind the others.
    for (const [folder, calls] of this.waiting) {
      if (this.all >= this.limits.ofAll) return;
      const volume = this.volume(this.places.get(folder) ?? folder);
      if (this.isFull(`folder ${folder}`, this.limits.ofFolder)) continue;
      if (this.isFull(`volume ${volume}`, this.limits.ofVolume)) continue;
      this.waiting.delete(folder);
      void this.ask(folder, volume, calls.shift()!);
      if (calls.length > 0) this.waiting.set(folder, calls);
    }
  }

  private async ask(folder: string, volume: string, call: () => Promise<void>): Promise<void> {
    this.count(folder, volume, 1);
    await call();
    if (!this.places.has(folder)) await this.find(folder);
    this.count(folder, volume, -1);
    this.begin();
  }

  private async find(folder: string): Promise<void> {
    this.places.set(folder, folder); // meanwhile
    const place = await realpath(folder).catch(() => null);
    if (place === null) this.places.delete(folder);
    else this.places.set(folder, place);
  }

  private isFull(place: string, most: number): boolean {
    return (this.busy.get(place) ?? 0) >= most;
  }

  private count(folder: string, volume: string, one: 1 | -1): void {
    this.all += one;
    for (const place of [`folder ${folder}`, `volume ${volume}`]) {
      const calls = (this.busy.get(place) ?? 0) + one;
      if (calls > 0) this.busy.set(place, calls);
      else this.busy.delete(place);
    }
  }
}
