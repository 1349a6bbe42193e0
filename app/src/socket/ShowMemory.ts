import { LatestMap } from '../utils/LatestMap.ts';
import { accountOf, type HubSocket } from './hubState.ts';

/** Of everybody's shows the latest: accounts cost nothing. */
const REMEMBERED = 200;

interface Kept {
  /** Null: it was changed, and no controller has told since. */
  show: unknown;
  toldAt: number;
  teller: HubSocket;
  /** Changes that the teller may not have heard of: until it has, it tells how the show stood before. */
  unheard: number;
}

/** Where each account's show stands, as its controllers tell it: one that comes into the middle of it goes on from there. */
export class ShowMemory {
  private readonly shows = new LatestMap<number, Kept>(REMEMBERED);

  keep(teller: HubSocket, show: unknown): void {
    const account = accountOf(teller);
    if (!account || teller.data.isRenderClient) return;
    const before = this.shows.get(account);
    if (before?.teller === teller && before.unheard > 0) return;
    this.shows.set(account, { show, toldAt: performance.now(), teller, unheard: 0 });
  }

  /** What outputs are told changes the show: a controller that hears it keeps it anew, and without one nobody knows. */
  forget(account: number | undefined): void {
    const kept = this.shows.get(account ?? 0);
    if (!kept) return;
    kept.show = null;
    if (!kept.teller.connected) return;
    kept.unheard += 1;
    kept.teller.emit('show:changes', () => {
      kept.unheard -= 1;
    });
  }

  /** With its age in milliseconds, because no two computers agree on the time. */
  recall(asker: HubSocket): { show: unknown; age: number } | null {
    const kept = asker.data.isRenderClient ? undefined : this.shows.get(accountOf(asker) ?? 0);
    return kept?.show ? { show: kept.show, age: performance.now() - kept.toldAt } : null;
  }
}
