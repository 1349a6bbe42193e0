import { LatestMap } from '../utils/LatestMap.ts';
import { accountOf, type HubSocket } from './hubState.ts';

/** Of everybody's shows the latest: accounts cost nothing. */
const REMEMBERED = 200;

interface Kept {
  show: unknown;
  toldAt: number;
}

/** Where each account's show stands, as its controllers tell it: one that comes into the middle of it goes on from there. */
export class ShowMemory {
  private readonly shows = new LatestMap<number, Kept>(REMEMBERED);

  keep(sender: HubSocket, show: unknown): void {
    const account = accountOf(sender);
    if (account && !sender.data.isRenderClient) this.shows.set(account, { show, toldAt: performance.now() });
  }

  /** What outputs are told changes the show: a controller that hears it keeps it anew, and without one nobody knows. */
  forget(account: number | undefined): void {
    if (account) this.shows.delete(account);
  }

  /** With its age in milliseconds, because no two computers agree on the time. */
  recall(asker: HubSocket): { show: unknown; age: number } | null {
    const kept = asker.data.isRenderClient ? undefined : this.shows.get(accountOf(asker) ?? 0);
    return kept ? { show: kept.show, age: performance.now() - kept.toldAt } : null;
  }
}
