import { actionOf, isWebPage, itemOf, OUTPUTS, playsIn, without } from '../../../shared/air.ts';
import { limited } from '../../../shared/looseValues.ts';
import type { GraphicCommand, RenderTarget } from '../../../shared/protocol.ts';
import { CUT_LATE_MS, type DesktopRows, type Outcome, type TimelineStep } from '../../../shared/show.ts';
import type { Shows } from './Shows.ts';

/** Whoever doesn't begin by then hangs, and would surprise everybody later. */
const WINDOW_PATIENCE_MS = 3000;
const NO_ANSWER = 'was not played: the desktop’s window does not answer';
const TOO_LATE = 'was left out: it came too late';
const LEFT = 'may not have been sent: the desktop’s window was closed';

const now = () => performance.now();

/**
 * Web pages and cuts: rows of the operator that the desktop carries out. Everybody who may play a row may ask for it. The
 * desktop's window does it, each time once, and tells what came of it.
 */
export class DesktopWork {
  private readonly waiting = new Map<string, NodeJS.Timeout>();
  /** Cuts that the window works at. */
  private readonly underWay = new Set<string>();
  /** Those that were asked for again after another one, and until when they may begin. */
  private readonly again = new Map<string, number>();
  private latestCut = '';

  constructor(
    private readonly shows: Shows,
    private readonly operatorRoom: () => string | undefined,
    /** What a row of his says that the desktop does. */
    private readonly actionIn: (row: string) => unknown,
  ) {}

  /** The window is there, and says whether it cuts or only rehearses. One that was loaded anew has let go of its work. */
  begin(room: string, isLive: boolean, isNew = false): void {
    const { air, desktop: before } = this.shows.of(room);
    this.shows.change(room, () => ({ desktop: { asked: [], outcomes: {}, ...before, isLive } }));
    if (!isNew) return;
    const left = before ? [...this.underWay] : []; // else they are those of another account
    this.underWay.clear();
    for (const row of left) this.tell(room, row, { state: 'failed', says: LEFT });
    for (const [row, item] of air) if (item.isLoading) this.ask(room, row);
  }

  hear(room: string, command: GraphicCommand, target: RenderTarget, by?: string, player?: number): void {
    const row = itemOf(command);
    const isMeant = () => !playsIn(command) || this.actionIn(row) === actionOf(command);
    if (!this.shows.of(room).desktop || !isMeant()) {
      this.shows.change(room, () => ({}), { by });
      return;
    }
    this.shows.hear(room, command, target, by, player);
    if (!playsIn(command)) {
      if (!this.shows.of(room).air.has(row)) this.takeBack(room, row);
    } else if (actionOf(command) !== 'switcher') this.ask(room, row);
    // A cut belongs to its moment.
    else this.askCut(room, row, CUT_LATE_MS - limited(command.airedFor, 0, CUT_LATE_MS, 0));
  }

  /** Pressed twice it is sent once, unless another one came between. */
  private askCut(room: string, row: string, patience: number): void {
    const isRepeated = this.latestCut === row;
    this.latestCut = row;
    if (!this.underWay.has(row)) this.ask(room, row, patience);
    else if (!isRepeated) this.again.set(row, now() + patience);
  }

  private ask(room: string, row: string, patience = WINDOW_PATIENCE_MS): void {
    this.change(room, ({ asked, outcomes: { [row]: _, ...outcomes } }) => ({
      asked: [...asked.filter((other) => other !== row), row],
      outcomes,
    }));
    clearTimeout(this.waiting.get(row));
    const giveUp = () => this.takeBack(room, row) && this.tell(room, row, { state: 'failed', says: NO_ANSWER });
    this.waiting.set(row, setTimeout(giveUp, patience).unref());
  }

  /** Whether the window is to do it: it may have been taken back meanwhile. */
  take(room: string, row: string): boolean {
    const isAsked = this.takeBack(room, row);
    if (isAsked && this.actionIn(row) === 'switcher') this.underWay.add(row);
    return isAsked;
  }

  private takeBack(room: string, row: string): boolean {
    const isAsked = this.shows.of(room).desktop?.asked.includes(row) ?? false;
    clearTimeout(this.waiting.get(row));
    this.waiting.delete(row);
    this.again.delete(row);
    if (isAsked) this.change(room, ({ asked }) => ({ asked: asked.filter((other) => other !== row) }));
    return isAsked;
  }

  /** What came of a row. A page that hasn't come by then never will; one that is seen stays, whatever it was to change. */
  tell(room: string, row: string, outcome: Omit<Outcome, 'at'>, isOff = this.isLoading(room, row)): void {
    const { desktop } = this.shows.of(room);
    const until = outcome.state === 'building' ? undefined : this.end(row);
    if (!desktop) return;
    const outcomes = { ...desktop.outcomes, [row]: { ...outcome, at: now() } };
    this.shows.change(
      room,
      ({ air }) => ({ desktop: { ...desktop, outcomes }, ...(isOff && { air: without(air, row, OUTPUTS) }) }),
      { unseen: this.isLoading(room, row) ? row : undefined },
    );
    if (until !== undefined) this.askAgain(room, row, until - now());
  }

  /** Its window is done with a cut. Gives until when that may begin once more, where somebody asked for it. */
  private end(row: string): number | undefined {
    const until = this.again.get(row);
    this.again.delete(row);
    this.underWay.delete(row);
    return until;
  }

  private askAgain(room: string, row: string, patience: number): void {
    if (patience > 0) this.ask(room, row, patience);
    else this.tell(room, row, { state: 'failed', says: TOO_LATE });
  }

  private isLoading = (room: string, row: string) => this.shows.of(room).air.get(row)?.isLoading ?? false;

  /** Cuts of a timeline whose moment has passed: whoever notices it first tells. */
  leaveOut(room: string, { group, run, late }: TimelineStep): void {
    const known = this.shows.of(room).runs[group];
    if (known?.id !== run) return;
    for (const row of late) if (!known.played.includes(row)) this.tell(room, row, { state: 'failed', says: TOO_LATE });
  }

  /** The outputs show the page that the row had when it was opened. */
  pageBegan(row: string, shown: { url: string; priority: number }): void {
    const room = this.operatorRoom();
    const item = room && this.shows.of(room).air.get(row);
    if (!item || !isWebPage(item)) return;
    const { isLoading, ...begun } = { ...item, command: { ...item.command, ...shown } };
    if (isLoading) begun.since = now();
    this.forget(room, row);
    this.shows.change(room, ({ air }) => ({ air: new Map(air).set(row, begun) }));
    if (isLoading) this.shows.see(room, row, item.outputs);
  }

  /** One that comes back stays on air, where its time goes on. */
  pageFailed(row: string, says: string, { comesBack = false } = {}): void {
    const room = this.operatorRoom();
    const item = room && this.shows.of(room).air.get(row);
    if (item && isWebPage(item)) this.tell(room, row, { state: 'failed', says }, !comesBack);
  }

  /** What was said of it is true no more. */
  private forget(room: string, row: string): void {
    if (!this.shows.of(room).desktop?.outcomes[row]) return;
    this.change(room, ({ outcomes: { [row]: _, ...outcomes } }) => ({ outcomes }));
  }

  private change(room: string, make: (desktop: DesktopRows) => Partial<DesktopRows>): void {
    this.shows.change(room, ({ desktop }) => (desktop ? { desktop: { ...desktop, ...make(desktop) } } : {}));
  }
}
