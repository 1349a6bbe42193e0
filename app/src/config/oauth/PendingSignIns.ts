import { randomBytes } from 'node:crypto';

export const SIGN_IN_MS = 10 * 60 * 1000;

/** The sign-ins that wait for their provider's answer. A state opens one callback, once, and only for a while. */
export class PendingSignIns {
  private readonly deadlines = new Map<string, number>();

  begin(): string {
    this.forgetExpired();
    const state = randomBytes(32).toString('base64url');
    this.deadlines.set(state, Date.now() + SIGN_IN_MS);
    return state;
  }

  end(state: string): boolean {
    this.forgetExpired();
    return this.deadlines.delete(state);
  }

  /** The oldest stand first. */
  private forgetExpired(): void {
    for (const [state, deadline] of this.deadlines) {
      if (deadline > Date.now()) return;
      this.deadlines.delete(state);
    }
  }
}
