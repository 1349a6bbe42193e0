/** Waits for what others promised, and no longer than is bearable. */
export class Patience {
  private readonly timers = new Set<ReturnType<typeof setTimeout>>();

  /** In milliseconds; null has no end. */
  constructor(private readonly length: number | null) {}

  /** Fails with the problem when the work isn't done in time. */
  async waitFor<Result>(work: Promise<Result>, problem: string): Promise<Result> {
    if (this.length === null) return work;
    let timer: ReturnType<typeof setTimeout>;
    const late = new Promise<never>((_resolve, reject) => {
      timer = setTimeout(() => reject(new Error(problem)), this.length!);
      this.timers.add(timer);
    });
    try {
      return await Promise.race([work, late]);
    } finally {
      clearTimeout(timer!);
      this.timers.delete(timer!);
    }
  }

  /** Nobody waits any more, and nothing is kept for it. */
  end(): void {
    for (const timer of this.timers) clearTimeout(timer);
  }
}
