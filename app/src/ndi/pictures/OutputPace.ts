import { clockNow } from '../clock.ts';

/** The first step up from overload: straight to the maximum could bring the overload back at once. */
const FIRST_STEP_UP = 25;
const LOWEST = 10;
const OVERLOADED_SECONDS = 3;
const CALM_SECONDS = 5;
const SHORT = { share: 0.85, seconds: 3 };

/** What an output has done since its start. */
interface Count {
  painted: number;
  sent: number;
  dropped: number;
}

/** How many pictures a second an output makes: what was set, what load leaves of that, and what came of it. */
export class OutputPace {
  /** What load leaves of the rate that was set. */
  frameRate: number;
  /** Why that is less. */
  reason: string | null = null;
  /** How often its page is told to paint; 0 without a page. */
  paintRate = 0;
  paintedFps = 0;
  sentFps = 0;
  private overloadedSeconds = 0;
  private calmSeconds = 0;
  private shortSeconds = 0;
  private before: Count & { at: number } = { at: clockNow(), painted: 0, sent: 0, dropped: 0 };

  constructor(public setRate: number) {
    this.frameRate = setRate;
  }

  set(rate: number): void {
    this.setRate = rate;
    this.frameRate = rate;
    this.overloadedSeconds = 0;
    this.calmSeconds = 0;
    this.reason = null;
  }

  paintAt(rate: number): void {
    this.paintRate = rate;
  }

  /** Works out what was achieved since it was last asked, and tells how many pictures were dropped meanwhile. */
  measure(count: Count): number {
    const now = clockNow();
    const { before } = this;
    const seconds = Math.max(1, now - before.at) / 1000;
    const perSecond = (pictures: number) => Math.round((pictures / seconds) * 10) / 10;
    this.paintedFps = perSecond(count.painted - before.painted);
    this.sentFps = perSecond(count.sent - before.sent);
    this.before = { at: now, ...count };
    return count.dropped - before.dropped;
  }

  /** Halves the rate under lasting load, or at once; tells whether it did. */
  slowDown(reason: string, atOnce = false): boolean {
    this.calmSeconds = 0;
    this.overloadedSeconds += 1;
    if (this.frameRate <= LOWEST || (!atOnce && this.overloadedSeconds < OVERLOADED_SECONDS)) return false;
    this.frameRate = Math.max(LOWEST, Math.floor(this.frameRate / 2));
    this.reason = reason;
    this.overloadedSeconds = 0;
    return true;
  }

  /** Raises the rate a step after lasting calm; tells whether it did. */
  speedUp(): boolean {
    this.overloadedSeconds = 0;
    if (this.frameRate >= this.setRate) return false;
    this.calmSeconds += 1;
    if (this.calmSeconds < CALM_SECONDS) return false;
    const step = this.frameRate < FIRST_STEP_UP ? FIRST_STEP_UP : this.frameRate * 2;
    this.frameRate = Math.min(this.setRate, step);
    this.calmSeconds = 0;
    if (this.frameRate === this.setRate) this.reason = null;
    return true;
  }

  /** Asked each second: has the page painted fewer pictures than these for a while? */
  isShortOf(fps: number): boolean {
    this.shortSeconds = this.paintedFps < fps * SHORT.share ? this.shortSeconds + 1 : 0;
    return this.shortSeconds >= SHORT.seconds;
  }
}
