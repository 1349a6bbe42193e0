/** Whoever writes many rows in a row is told of together. */
const PAUSE_MS = 1000;

/**
 * Controllers that change a row tell the others themselves, once a word is whole. For scripts and other systems, which
 * don't, the server does: an operator would play what stood there before.
 */
export class RowNews {
  private readonly due = new Map<number, NodeJS.Timeout>();

  constructor(private readonly tell: (account: number) => void) {}

  soon(account: number): void {
    if (!this.due.has(account)) this.due.set(account, setTimeout(() => this.now(account), PAUSE_MS).unref());
  }

  /** What was changed is known from here on. */
  now(account: number): void {
    if (!this.due.has(account)) return;
    clearTimeout(this.due.get(account));
    this.due.delete(account);
    try {
      this.tell(account);
    } catch (error) {
      console.error('[RowNews] Controllers could not be told of a changed row:', error);
    }
  }
}
