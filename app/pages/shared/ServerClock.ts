import { sleep } from './sleep.ts';
import type { HubSocket } from './socket.ts';
import { steady } from './steady.ts';

const KEPT = 16;
const LOOKS = 8;
/** The first answers may all have been held up on their way. */
const LOOK_AGAIN_MS = 4000;
/** The clock of a cheap display drifts by some seconds a day. */
const LONGEST_PAUSE_MS = 60_000;

/** No answer is so long on its way: somebody has set the clock. */
const SET_BACK_MS = 10_000;

/** Plain answers are dated to the second; several in one tell its parts. */
async function askTimeOfDay(): Promise<number> {
  const answer = await fetch(location.pathname, { method: 'HEAD', cache: 'no-store' }).catch(() => null);
  return Date.parse(answer?.headers.get('date') ?? '');
}

/**
 * The server's time, read from what it says. Nothing arrives before it was said, so whatever is furthest ahead of this
 * computer's clock is nearest to the truth.
 */
export class ServerClock {
  private leads: number[] = [];

  constructor(private readonly ask = askTimeOfDay) {}

  /** What displays count by. */
  static forDisplays(socket: HubSocket): ServerClock {
    return new ServerClock(() => socket.emitWithAck('display:clock').catch(() => Number.NaN));
  }

  hear(saidAt: number): void {
    if (saidAt) this.leads = [saidAt - steady(), ...this.leads].slice(0, KEPT);
  }

  now(): number {
    return steady() + (this.leads.length ? Math.max(...this.leads) : 0);
  }

  /** A page that comes late hears old news only. */
  async look(): Promise<void> {
    for (let look = 0; look < LOOKS; look++) {
      await this.learn();
      await sleep(1000 / LOOKS);
    }
  }

  /** From now on it is right, also after somebody has set the server's clock. */
  async keepLooking(): Promise<never> {
    for (let pause = LOOK_AGAIN_MS; ; pause = Math.min(2 * pause, LONGEST_PAUSE_MS)) {
      await this.lookCloser();
      await sleep(pause);
      await this.look();
    }
  }

  private async learn(): Promise<void> {
    const told = await this.ask();
    if (told < this.now() - SET_BACK_MS) this.leads = [];
    this.hear(told);
  }

  /**
   * After a look the server's second begins up to an eighth earlier than it seems, which shows where two clocks hang
   * side by side. Each question halves that.
   */
  private async lookCloser(): Promise<void> {
    for (let early = 500 / LOOKS; early > 3; early /= 2) {
      await sleep(1000 - ((this.now() + early) % 1000));
      await this.learn();
    }
  }
}
