import { randomBytes } from 'node:crypto';

export const SIGN_IN_MS = 10 * 60 * 1000;

/** The sign-ins that wait for their browser to come back, and what is known of each. A key opens one, once, and only for a while. */
export class PendingSignIns<Known = void> {
  private readonly waiting = new Map<string, { known: Known; deadline: number }>();

  begin(known: Known): string {
    this.forgetExpired();
    const key = randomBytes(32).toString('base64url');
    this.waiting.set(key, { known, deadline: Date.now() + SIGN_IN_MS });
    return key;
  }

  find(key: string): Known | undefined {
    this.forgetExpired();
    return this.waiting.get(key)?.known;
  }

  end(key: string): boolean {
    this.forgetExpired();
    return this.waiting.delete(key);
  }

  /** The oldest stand first. */
  private forgetExpired(): void {
    for (const [key, { deadline }] of this.waiting) {
      if (deadline > Date.now()) return;
      this.waiting.delete(key);
    }
  }
}
