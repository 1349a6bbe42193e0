const WINDOW_MS = 60_000;
const MOST_OF_ONE = 6;
const MOST_OF_ALL = 30;

/** Who tries too often to be let in waits for a minute, and so does everybody when many try: one alone is never many. */
export class PairingAttempts {
  private readonly callers = new Map<string, { since: number; attempts: number }>();

  /** Counts this attempt, also when it is one too many. */
  isOneTooMany(address: string): boolean {
    const now = performance.now();
    for (const [caller, { since }] of this.callers) {
      if (now - since > WINDOW_MS) this.callers.delete(caller);
    }
    const caller = this.callers.get(address) ?? { since: now, attempts: 0 };
    caller.attempts += 1;
    this.callers.set(address, caller);
    const all = [...this.callers.values()].reduce((sum, { attempts }) => sum + Math.min(attempts, MOST_OF_ONE), 0);
    return caller.attempts > MOST_OF_ONE || all > MOST_OF_ALL;
  }
}
