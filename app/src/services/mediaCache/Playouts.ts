/** A player asks for a clip in several parts, with short pauses between them. */
const PAUSE_MS = 500;

/** The clips and sounds that play. While there is one, the network and the disk are theirs. */
export class Playouts {
  count = 0;
  private pause: NodeJS.Timeout | undefined;
  private readonly waiting = new Set<() => void>();

  /** Who has to leave when one begins. */
  constructor(private readonly cut: () => void) {}

  /** Whether others have to wait. */
  get goFirst(): boolean {
    return this.count > 0 || this.pause !== undefined;
  }

  /** Gives back what ends it. */
  begin(): () => void {
    this.count += 1;
    clearTimeout(this.pause);
    this.pause = undefined;
    this.cut();
    let runs = true;
    return () => {
      if (runs) this.end();
      runs = false;
    };
  }

  private end(): void {
    this.count -= 1;
    if (this.count > 0) return;
    this.pause = setTimeout(() => {
      this.pause = undefined;
      for (const go of this.waiting) go();
    }, PAUSE_MS);
  }

  /** Waits until none is left, or until the signal. */
  async over(signal: AbortSignal): Promise<void> {
    if (!this.goFirst || signal.aborted) return;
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
