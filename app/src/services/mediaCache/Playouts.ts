/** The clips and sounds that play. While there is one, the network and the disk are theirs. */
export class Playouts {
  count = 0;
  private readonly waiting = new Set<() => void>();

  /** Who has to leave when one begins. */
  constructor(private readonly cut: () => void) {}

  /** Gives back what ends it. */
  begin(): () => void {
    this.count += 1;
    this.cut();
    let runs = true;
    return () => {
      if (!runs) return;
      runs = false;
      this.count -= 1;
      if (this.count === 0) for (const go of this.waiting) go();
    };
  }

  /** Waits until none is left, or until the signal. */
  async over(signal: AbortSignal): Promise<void> {
    if (this.count === 0 || signal.aborted) return;
    await new Promise<void>((resolve) => {
      const go = () => {
        this.waiting.delete(go);
        signal.removeEventListener('abort', go);
        resolve();
      };
      this.waiting.add(go);
      signal.addEventListener('abort', go);
    });
  }
}
