export type GraphicWindow = Window & typeof globalThis;
type Work = (...given: unknown[]) => void;

interface Timer {
  due: number;
  /** Milliseconds from one time to the next, of one that repeats. */
  every?: number;
  work(): void;
  /** The browser's own timer, until the clock is held. */
  real?: number;
}

const SHORTEST_MS = 1;
/** A film begins at a round time of its page, however long that took to load. */
const ROUND_MS = 10_000;

/**
 * The time of one window of a graphic, as its scripts see it. It runs by itself until it is held; then it goes on only
 * when it is told to, and whatever waits for it comes in its turn.
 */
export class FilmClock {
  private readonly real: Pick<GraphicWindow, 'setTimeout' | 'clearTimeout' | 'requestAnimationFrame'>;
  private readonly realNow: () => number;
  private readonly timers = new Map<number, Timer>();
  private readonly frames = new Map<number, FrameRequestCallback>();
  private held?: { now: number; dateAhead: number };
  private lastId = 0;

  constructor(private readonly window: GraphicWindow) {
    this.real = {
      setTimeout: window.setTimeout.bind(window),
      clearTimeout: window.clearTimeout.bind(window),
      requestAnimationFrame: window.requestAnimationFrame.bind(window),
    };
    this.realNow = window.performance.now.bind(window.performance);
    this.replaceTimers();
    this.replaceFrames();
    this.replaceClocks();
  }

  hold(): void {
    const real = this.realNow();
    const now = Math.ceil(real / ROUND_MS) * ROUND_MS;
    const dateAhead = this.window.Date.now() - now;
    for (const timer of this.timers.values()) {
      this.real.clearTimeout(timer.real);
      timer.due += now - real;
    }
    this.held = { now, dateAhead };
  }

  /**
   * Everything that is due within the next milliseconds, each at its own time, and then the next picture. False when
   * there was nothing.
   */
  async advance(ms: number, settle: () => Promise<void>): Promise<boolean> {
    const until = this.now + ms;
    let hasWorked = this.frames.size > 0;
    for (let next = this.nextTimer(until); next; next = this.nextTimer(until)) {
      this.held!.now = Math.max(this.now, next.due);
      this.attempt(next.work);
      await settle();
      hasWorked = true;
    }
    this.held!.now = until;
    const due = [...this.frames.values()];
    this.frames.clear();
    for (const draw of due) this.attempt(() => draw(until));
    await settle();
    return hasWorked;
  }

  private get now(): number {
    return this.held?.now ?? this.realNow();
  }

  private nextTimer(until: number): { due: number; work(): void } | undefined {
    let [first, id] = [{ due: Number.POSITIVE_INFINITY } as Timer, 0];
    for (const [one, timer] of this.timers) if (timer.due < first.due) [first, id] = [timer, one];
    if (first.due > until) return undefined;
    const { due, every, work } = first;
    if (every) first.due += every;
    else this.timers.delete(id);
    return { due, work };
  }

  /** What fails keeps nobody else from his turn. */
  private attempt(work: () => void): void {
    try {
      work();
    } catch (error) {
      this.window.reportError(error);
    }
  }

  private replaceTimers(): void {
    const { window, timers } = this;
    const begin =
      (repeats: boolean) =>
      (work: Work | string, delay?: number, ...given: unknown[]): number => {
        const length = Math.max(SHORTEST_MS, Number(delay) || 0);
        const run = typeof work === 'string' ? () => window.eval(work) : () => work.apply(window, given);
        const timer: Timer = { due: this.now + length, work: run, ...(repeats && { every: length }) };
        timers.set(++this.lastId, timer);
        if (!this.held) this.runByItself(this.lastId, timer);
        return this.lastId;
      };
    const end = (id: number) => {
      this.real.clearTimeout(timers.get(id)?.real);
      timers.delete(id);
    };
    const [setTimeout, setInterval] = [begin(false), begin(true)];
    Object.assign(window, { setTimeout, setInterval, clearTimeout: end, clearInterval: end });
  }

  private runByItself(id: number, timer: Timer): void {
    timer.real = this.real.setTimeout(() => {
      if (timer.every) {
        timer.due += timer.every;
        this.runByItself(id, timer);
      } else this.timers.delete(id);
      timer.work();
    }, timer.due - this.now);
  }

  private replaceFrames(): void {
    const { window, frames } = this;
    const drawByItself = (id: number) => (now: number) => {
      if (this.held) return;
      const draw = frames.get(id);
      frames.delete(id);
      draw?.(now);
    };
    window.requestAnimationFrame = (draw) => {
      frames.set(++this.lastId, draw);
      if (!this.held) this.real.requestAnimationFrame(drawByItself(this.lastId));
      return this.lastId;
    };
    window.cancelAnimationFrame = (id) => void frames.delete(id);
  }

  private replaceClocks(): void {
    const { window } = this;
    const RealDate = window.Date;
    const realNow = RealDate.now;
    RealDate.now = () => (this.held ? Math.floor(this.held.dateAhead + this.held.now) : realNow());
    window.Date = new Proxy(RealDate, {
      construct: (target, given, made) => Reflect.construct(target, given.length ? given : [RealDate.now()], made),
      apply: () => new RealDate(RealDate.now()).toString(),
    });
    window.performance.now = () => this.now;
  }
}
