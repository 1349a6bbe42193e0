import type { GraphicWindow } from './FilmClock.ts';

/** What makes a drawing move by itself, beside styles. */
export const MOVES = 'animate, animateMotion, animateTransform, set';
const { pauseAnimations, unpauseAnimations } = SVGSVGElement.prototype;

/** Drawings inside a graphic that move by themselves. In a film they stand at every picture; scripts find them moving. */
export class FilmDrawings {
  private readonly held = new WeakSet<SVGSVGElement>();
  /** By their own scripts. */
  private readonly stopped = new WeakSet<SVGSVGElement>();

  take(window: GraphicWindow): void {
    const { held, stopped } = this;
    Object.assign(window.SVGSVGElement.prototype, {
      pauseAnimations(this: SVGSVGElement) {
        stopped.add(this);
        pauseAnimations.call(this);
      },
      unpauseAnimations(this: SVGSVGElement) {
        stopped.delete(this);
        if (!held.has(this)) unpauseAnimations.call(this);
      },
      animationsPaused(this: SVGSVGElement) {
        return stopped.has(this);
      },
    });
  }

  /** Those that are new begin when they are told to. */
  hold(found: SVGSVGElement[]): void {
    for (const drawing of found) {
      if (this.held.has(drawing) || !drawing.querySelector(MOVES)) continue;
      this.held.add(drawing);
      pauseAnimations.call(drawing);
      if (!this.stopped.has(drawing)) drawing.setCurrentTime(0);
    }
  }

  /** Moves them on by so much, and gives how many there were. */
  advance(ms: number, found: SVGSVGElement[]): number {
    const moving = found.filter((drawing) => this.held.has(drawing) && !this.stopped.has(drawing));
    for (const drawing of moving) drawing.setCurrentTime(drawing.getCurrentTime() + ms / 1000);
    return moving.length;
  }
}
