import { refusal } from '../errors.ts';
import { SerialQueue } from './SerialQueue.ts';

interface Limits {
  /** Tasks that run at the same time. */
  atOnce: number;
  /** Tasks that one caller may have here, and all of them together; who has none yet always gets in. */
  ofOne: number;
  ofAll: number;
}

/** Runs few tasks at once, those of one caller one after the other: who brings many waits for his own. */
export class FairQueue {
  private readonly lines = new SerialQueue();
  private readonly count = new Map<string, number>();
  private readonly waiting: (() => void)[] = [];
  private free: number;
  /** How many tasks wait or run. */
  all = 0;

  constructor(private readonly limits: Limits) {
    this.free = limits.atOnce;
  }

  /** Whether a task of this caller waits or runs. */
  has(caller: string): boolean {
    return this.count.has(caller);
  }

  async run<Result>(caller: string, task: () => Promise<Result>): Promise<Result> {
    const own = this.count.get(caller) ?? 0;
    if (own >= this.limits.ofOne) throw refusal('One thing after another: wait for the answers first', 429);
    if (own > 0 && this.all >= this.limits.ofAll)
      throw refusal('Too many people ask at once. Try again in a moment', 503);
    this.add(caller, 1);
    try {
      return await this.lines.run(caller, () => this.whenFree(task));
    } finally {
      this.add(caller, -1);
    }
  }

  private add(caller: string, one: 1 | -1): void {
    const own = (this.count.get(caller) ?? 0) + one;
    if (own > 0) this.count.set(caller, own);
    else this.count.delete(caller);
    this.all += one;
  }

  private async whenFree<Result>(task: () => Promise<Result>): Promise<Result> {
    if (this.free > 0) this.free -= 1;
    else await new Promise<void>((given) => this.waiting.push(given));
    try {
      return await task();
    } finally {
      const next = this.waiting.shift();
      if (next) next();
      else this.free += 1;
    }
  }
}
