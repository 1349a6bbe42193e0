import type { Destination } from '../../../shared/switchers.ts';
import { within } from '../../utils/turns/within.ts';
import { neverArrived } from './networkDiagnostics.ts';

/** How a switcher is told to put a source on a bus, and asked what stands there. */
export interface BusLine {
  send(): Promise<unknown>;
  /** Nothing when the switcher doesn't tell. */
  read(): Promise<string | undefined>;
}

interface Sent {
  source: string;
  ended: Promise<unknown>;
  /** Nobody waits for it any more. */
  isLate: boolean;
}

/** How long a cut waits for the one before it. */
const PATIENCE_MS = 1000;

/**
 * Program or Preview of one switcher, with all that Torva has put there. On a bad network an older cut can arrive after a
 * newer one: whoever asked last wins, by `performance.now()` when he did.
 */
export class Bus {
  private newest = 0;
  private readonly underWay = new Set<Sent>();
  private readonly lastSent = new Map<string, number>();

  /** Puts a source there. False when something newer took its place. */
  async route(askedAt: number, source: string, line: BusLine): Promise<boolean> {
    if (this.isOvertaken(askedAt)) return false;
    this.newest = askedAt;
    await this.waitForThoseBefore();
    return this.put(askedAt, source, line);
  }

  private async put(askedAt: number, source: string, line: BusLine): Promise<boolean> {
    if (this.isOvertaken(askedAt)) return false;
    const older = [...this.underWay];
    const failure = await this.send(source, line).then(
      () => undefined,
      (error: Error) => error,
    );
    if (older.length === 0) {
      if (!failure) return true;
      if (neverArrived(failure)) throw failure;
    }
    await Promise.all(older.map(({ ended }) => ended));
    const standing = this.isOvertaken(askedAt) ? undefined : await line.read();
    if (this.isOvertaken(askedAt)) return false;
    if (standing === source) return true;
    if (failure && !standing) throw failure;
    const cameAfter = older.some((sent) => !standing || sent.source === standing);
    if (cameAfter) return this.put(askedAt, source, line);
    if (failure) throw failure;
    return true; // somebody has cut at the switcher itself
  }

  isOvertaken = (askedAt: number): boolean => askedAt < this.newest;

  /** What was put there from here since that moment, whether the switcher shows it already or not. */
  sentSince = (moment: number): string[] =>
    [...this.lastSent].filter(([, at]) => at >= moment).map(([source]) => source);

  private async waitForThoseBefore(): Promise<void> {
    const before = [...this.underWay].filter(({ isLate }) => !isLate);
    await within(PATIENCE_MS, Promise.all(before.map(({ ended }) => ended)), () => {
      for (const sent of before) sent.isLate = true;
    });
  }

  private async send(source: string, line: BusLine): Promise<void> {
    this.lastSent.set(source, performance.now());
    const answered = line.send().finally(() => this.underWay.delete(sent));
    const sent: Sent = { source, isLate: false, ended: answered.catch(() => {}) };
    this.underWay.add(sent);
    await answered;
  }
}

const ofSwitchers = new Map<string, Record<Destination, Bus>>();

/** The buses of a switcher: whoever reaches it by the same address speaks of the same ones. */
export function busesOf({ url }: { url: string }): Record<Destination, Bus> {
  const buses = ofSwitchers.get(url) ?? { program: new Bus(), preview: new Bus() };
  ofSwitchers.set(url, buses);
  return buses;
}
