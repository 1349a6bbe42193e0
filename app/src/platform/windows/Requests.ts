/*
 * Keeps the functions that serve messages from pages, one per channel, in two separate maps.
 * Messages that expect a result go through one, those that expect none through the other.
 */
import type { DesktopPlatform, Sender } from '../DesktopPlatform.ts';
import type { PageMessage } from './pageLink.ts';

type Run = (from: Sender, ...values: unknown[]) => unknown;

/** What the pages may ask for, by channel. */
export class Requests {
  private readonly answers = new Map<string, Run>();
  private readonly takers = new Map<string, Run>();

  readonly handle: DesktopPlatform['handle'] = (channel, answer) => {
    // A second answer is refused here, whereas a second listener replaces the first.
    if (this.answers.has(channel)) throw new Error(`${channel} is answered already`);
    this.answers.set(channel, answer as Run);
  };

  readonly listen: DesktopPlatform['listen'] = (channel, take) => {
    this.takers.set(channel, take as Run);
  };

  async answer(from: Sender, { channel, values }: PageMessage): Promise<unknown> {
    const answer = this.answers.get(channel);
    // Inside an async method this rejects the promise, so the caller handles it like a failing
    // answer.
    if (!answer) throw new Error(`Nothing answers ${channel}`);
    return answer(from, ...values);
  }

  take(from: Sender, { channel, values }: PageMessage): void {
    // A message that nobody listens for is dropped.
    this.takers.get(channel)?.(from, ...values);
  }
}
