import { sleep } from './sleep.ts';
import { steady } from './steady.ts';

const KEPT = 16;
const LOOKS = 8;

/**
 * The server's time, read from what it says. Nothing arrives before it was said, so whatever is furthest ahead of this
 * computer's clock is nearest to the truth.
 */
export class ServerClock {
  private leads: number[] = [];

  hear(saidAt: number): void {
    this.leads = [saidAt - steady(), ...this.leads].slice(0, KEPT);
  }

  now(): number {
    return steady() + (this.leads.length ? Math.max(...this.leads) : 0);
  }

  /** A page that comes late hears old news only. Plain answers are dated to the second; several in one tell its parts. */
  async look(): Promise<void> {
    for (let look = 0; look < LOOKS; look++) {
      await this.ask();
      await sleep(1000 / LOOKS);
    }
  }

  /**
   * After a look the server's second begins up to an eighth earlier than it seems, which shows where two clocks hang
   * side by side. Each question halves that.
   */
  async lookCloser(): Promise<void> {
    for (let early = 500 / LOOKS; early > 3; early /= 2) {
      await sleep(1000 - ((this.now() + early) % 1000));
      await this.ask();
    }
  }

  private async ask(): Promise<void> {
    const answer = await fetch(location.pathname, { method: 'HEAD', cache: 'no-store' }).catch(() => null);
    const date = Date.parse(answer?.headers.get('date') ?? '');
    if (date) this.hear(date);
  }
}
