import { createRequire } from 'node:module';
import type { Atem, AtemState } from 'atem-connection';
import type { Destination } from '../../../../shared/switchers.ts';

/** How long a change may take to appear in the state: on a bad network it is told more than once. */
const STATE_MS = 4000;
/** How long a cut waits for a switcher that has gone. The library tries to reach it every second, and can't be told otherwise. */
const CUT_WAITS_MS = 4000;

/** A link to one ATEM, tried at once. It comes back by itself when the switcher does. */
export class AtemClient {
  /** Settles once, when the switcher has told all about itself or can't be reached. */
  readonly connected: Promise<void>;
  /** It was there and doesn't answer any more. */
  isGone = false;
  private atem?: Atem;
  private readonly closing = new AbortController();

  constructor(
    readonly address: string,
    timeoutMs: number,
  ) {
    this.connected = this.connect(timeoutMs);
  }

  get state(): AtemState {
    if (this.isGone || !this.atem?.state) throw this.gone();
    return this.atem.state;
  }

  /** Whoever cuts when a switcher has just returned waits for the link. */
  async back(): Promise<void> {
    if (this.isGone) await this.until('connected', () => !this.isGone, CUT_WAITS_MS);
    if (this.isGone) throw this.gone();
  }

  /** Every input that is on the air of some mix effect, also by way of another one. */
  visibleOnProgram(): Set<number> {
    const { mixEffects } = this.state.video;
    if (!mixEffects[0]) throw new Error('ATEM Program state is unavailable');
    const visible = mixEffects.flatMap((one, index) => (one ? this.atem!.listVisibleInputs('program', index) : []));
    return new Set(visible);
  }

  /** Puts an input on a bus of the first mix effect. Whoever acts next finds it there in the state. */
  async route(input: number, destination: Destination): Promise<void> {
    const cut = destination === 'preview' ? 'changePreviewInput' : 'changeProgramInput';
    await this.send((atem) => atem[cut](input));
    // the switcher acknowledges a command before it tells what has changed
    const isThere = () => this.inputOn(destination) === input;
    await this.until('stateChanged', isThere, STATE_MS);
    if (!isThere())
      throw this.isGone ? this.gone() : new Error(`The ATEM did not take input ${input} (${this.address})`);
  }

  /** What is there in the end, once a switcher that has gone is back. */
  async standingOn(destination: Destination): Promise<string | undefined> {
    await this.back().catch(() => {});
    return this.isGone ? undefined : String(this.inputOn(destination));
  }

  private inputOn(destination: Destination): number | undefined {
    return this.atem!.state?.video.mixEffects[0]?.[destination === 'preview' ? 'previewInput' : 'programInput'];
  }

  /** The library takes a command to a switcher that has gone for done. */
  async send(command: (atem: Atem) => Promise<unknown>): Promise<void> {
    if (!this.isGone) await command(this.atem!);
    if (this.isGone) throw this.gone();
  }

  private until(event: 'connected' | 'stateChanged', isReached: () => boolean, limitMs: number): Promise<void> {
    const atem = this.atem!;
    return new Promise((resolve) => {
      const look = () => {
        if (isReached()) end();
      };
      const end = () => {
        clearTimeout(timer);
        atem.off(event, look);
        resolve();
      };
      // what came while the loop was busy is read first
      const timer = setTimeout(() => setImmediate(end), limitMs);
      atem.on(event, look);
      look();
    });
  }

  disconnect(): void {
    this.isGone = true;
    this.closing.abort(new Error(`The connection to the ATEM was closed (${this.address})`));
    this.atem?.removeAllListeners();
    void this.atem?.destroy().catch(() => {});
  }

  private async connect(timeoutMs: number): Promise<void> {
    const { signal } = this.closing;
    const late = new Error(`ATEM connection timed out (${this.address})`);
    const timer = setTimeout(() => this.closing.abort(late), timeoutMs);
    const givenUp = new Promise<never>((_, reject) => {
      signal.addEventListener('abort', () => reject(signal.reason), { once: true });
    });
    try {
      await Promise.race([this.reach(), givenUp]);
    } catch (error) {
      this.disconnect();
      throw error;
    } finally {
      clearTimeout(timer);
    }
  }

  private async reach(): Promise<void> {
    const library = await import('atem-connection');
    this.closing.signal.throwIfAborted();
    leaveTheProcessAlone();
    const atem = new library.Atem({ disableMultithreaded: true });
    this.atem = atem;
    // It reports what it doesn't understand of a newer switcher; everything else works.
    atem.once('error', (message) => console.warn(`[ATEM ${this.address}] ${message}`));
    const connected = new Promise<void>((resolve) => {
      atem.once('connected', () => {
        // the library says so when nothing came for five seconds
        atem.on('disconnected', () => this.setGone(true));
        atem.on('connected', () => this.setGone(false));
        resolve();
      });
    });
    await atem.connect(this.address);
    await connected;
  }

  private setGone(isGone: boolean): void {
    this.isGone = isGone;
  }

  private gone(): Error {
    return new Error(`The ATEM doesn't answer any more (${this.address})`);
  }
}

/**
 * Two packages below the library end the process at the first signal, and at failures that the desktop lives through.
 * Neither may: the outputs, the streams and the database are closed in order.
 */
function leaveTheProcessAlone(): void {
  const ofLibrary = createRequire(createRequire(import.meta.url).resolve('atem-connection'));
  ofLibrary('threadedclass').ThreadedClassManager.handleExit = 0;
  const events = ['exit', 'SIGINT', 'SIGTERM', 'message'];
  const before = events.map((event) => process.listeners(event as 'exit'));
  ofLibrary('exit-hook')(() => {})();
  for (const [index, event] of events.entries()) {
    const added = process.listeners(event as 'exit').filter((listener) => !before[index]!.includes(listener));
    for (const listener of added) process.off(event, listener);
  }
}
