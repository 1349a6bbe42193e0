import { setTimeout as pause } from 'node:timers/promises';
import { busesOf } from '../Bus.ts';
import type { TricasterConnection } from '../TricasterConnectionService.ts';
import { fetchSwitcherState, showsMixEffect, withMixEffects } from './device.ts';
import { assertOutputNotLive, type VisualLayoutPlan } from './layoutPlan.ts';
import type { SwitcherState } from './liveState.ts';

const BETWEEN_LOOKS_MS = 100;

/**
 * Looks at Program again and again while a layout is built, since anybody may put its M/E on air. It does so beside the
 * commands: a look before each would double the time on a slow network.
 */
export class ProgramWatch {
  private alarm: unknown;
  /** Commands wait while an answer that has come is being read. */
  private judged: Promise<void> = Promise.resolve();
  private readonly over = new AbortController();

  constructor(
    private readonly connection: TricasterConnection,
    private readonly plan: VisualLayoutPlan,
    private state: SwitcherState | null,
    /** When the switcher was asked for it. */
    private readonly since: number,
  ) {
    this.judge(state);
    void this.lookOn();
  }

  /** Throws once something that the layout changes may have been on air, or when nobody knows. */
  async assertOffAir(): Promise<void> {
    await this.judged;
    this.judge(this.state); // what was cut from here meanwhile counts at once
    if (this.alarm) throw this.alarm;
  }

  /** Asks the switcher first. */
  async look(): Promise<void> {
    const state = await fetchSwitcherState(this.connection, (reading) => {
      this.judged = reading.then(
        (shown) => this.judge(shown),
        () => {},
      );
    });
    this.state = state && showsMixEffect(state) ? await withMixEffects(this.connection, state) : state;
    await this.assertOffAir();
  }

  stop(): void {
    this.over.abort();
  }

  private async lookOn(): Promise<void> {
    const { signal } = this.over;
    while (!signal.aborted && !this.alarm) {
      await this.look().catch(() => {});
      await pause(BETWEEN_LOOKS_MS, undefined, { signal }).catch(() => {});
    }
  }

  private judge(state: SwitcherState | null): void {
    try {
      assertOutputNotLive(this.plan, state, busesOf(this.connection).program.sentSince(this.since));
    } catch (error) {
      this.alarm ??= error;
    }
  }
}
