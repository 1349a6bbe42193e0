import type { GraphicWindow } from './FilmClock.ts';

const STEP = 0x6d2b79f5;

/** Random numbers for one window of a graphic, the same ones in each of its films. */
export class FilmChance {
  private state = 0;

  constructor(window: GraphicWindow) {
    window.Math.random = () => this.draw();
  }

  /** How many were drawn while it was loading is a matter of time. */
  beginAnew(): void {
    this.state = 0;
  }

  private draw(): number {
    this.state = (this.state + STEP) | 0;
    let mixed = Math.imul(this.state ^ (this.state >>> 15), this.state | 1);
    mixed ^= mixed + Math.imul(mixed ^ (mixed >>> 7), mixed | 61);
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32;
  }
}
