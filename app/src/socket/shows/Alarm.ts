/** Moments that lie closer together ring together. */
const CLOSE_MS = 5;
/** Nothing else of the server waits longer while thousands ring at once. */
const RINGING_MS = 10;
/** Timers can't wait for longer than some weeks. */
const LONGEST_MS = 3_600_000;
/** What failed is tried again so much later. */
const AGAIN_MS = 1000;

/** Rings for each name at its moment. Thousands of shows have one timer between them. */
export class Alarm {
  private readonly moments = new Map<string, number>();
  private timer: NodeJS.Timeout | undefined;
  private next = Number.POSITIVE_INFINITY;

  constructor(private readonly ring: (name: string) => void) {}

  /** In place of the earlier moment of that name; an infinite one never rings. */
  set(name: string, moment: number): void {
    if (!Number.isFinite(moment)) return void this.moments.delete(name);
    this.moments.set(name, moment);
    if (moment < this.next) this.waitUntil(moment);
  }

  private waitUntil(moment: number): void {
    clearTimeout(this.timer);
    this.next = moment;
    if (!Number.isFinite(moment)) return;
    const left = Math.max(CLOSE_MS, Math.min(LONGEST_MS, moment - performance.now()));
    this.timer = setTimeout(() => this.wake(), left).unref();
  }

  private wake(): void {
    const now = performance.now();
    const due = [...this.moments].filter(([, moment]) => moment <= now);
    for (const [name] of due) {
      if (performance.now() > now + RINGING_MS) break;
      this.moments.delete(name);
      this.ringFor(name);
    }
    let next = Number.POSITIVE_INFINITY;
    for (const moment of this.moments.values()) next = Math.min(next, moment);
    this.waitUntil(next);
  }

  /** The trouble of one show holds up no other. */
  private ringFor(name: string): void {
    try {
      this.ring(name);
    } catch (error) {
      console.error('[Shows] What is over could not be taken out:', error);
      this.moments.set(name, performance.now() + AGAIN_MS);
    }
  }
}
