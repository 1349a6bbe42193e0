import { sleep } from '../../shared/sleep.ts';
import { FilmChance } from './FilmChance.ts';
import { FilmClips } from './FilmClips.ts';
import { FilmClock, type GraphicWindow } from './FilmClock.ts';
import { FilmDrawings } from './FilmDrawings.ts';
import { FilmImages } from './FilmImages.ts';

/** How often and how long the exporter looks for the first move of a way in or out. */
const LOOK_MS = 50;
const LONGEST_LOOK_MS = 5000;
/** How long a film waits in all for what its graphic still fetches on the way. */
const FETCH_PATIENCE_MS = 5000;
const PAUSE_MS = 5;

interface Filmed {
  window: GraphicWindow;
  clock: FilmClock;
  chance: FilmChance;
  /** Shadow trees, which have moves of their own. */
  trees: Set<ShadowRoot>;
  fetching: number;
}

/** What of a way in or out can be told before it is filmed. */
export interface Way {
  /** Whether anything moves by an animation of the browser. */
  moves: boolean;
  /** Milliseconds until the last of them is there. */
  length: number;
}

/**
 * The time of the graphic that is filmed, with all frames inside it. Once it is held, it goes from one picture to the
 * next for the browser's animations and for scripts alike, however long a picture takes.
 */
export class GraphicFilm {
  /** Why the graphic can't be seen. */
  trouble?: string;
  private readonly filmed = new Map<Window, Filmed>();
  private readonly clips = new FilmClips();
  private readonly drawings = new FilmDrawings();
  private readonly images = new FilmImages();
  private seen = new WeakSet<Animation>();
  private ends: number[] = [];
  private isHeld = false;
  private patience = FETCH_PATIENCE_MS;

  /** The exporter has this called in every new document inside, before its own scripts. */
  take(window: GraphicWindow): void {
    const [clock, chance] = [new FilmClock(window), new FilmChance(window)];
    const filmed: Filmed = { window, clock, chance, trees: new Set(), fetching: 0 };
    const { attachShadow } = window.Element.prototype;
    window.Element.prototype.attachShadow = function (options) {
      const tree = attachShadow.call(this, options);
      filmed.trees.add(tree);
      return tree;
    };
    const { fetch } = window;
    window.fetch = (...asked) => {
      filmed.fetching += 1;
      return fetch(...asked).finally(() => {
        filmed.fetching -= 1;
      });
    };
    this.clips.take(window);
    this.drawings.take(window);
    if (this.isHeld) filmed.clock.hold();
    this.filmed.set(window, filmed);
  }

  /** From here on nothing moves by itself. What has moved before now rests, or begins anew. */
  async hold(): Promise<void> {
    await this.whenArrived();
    this.isHeld = true;
    this.clips.hold();
    for (const { clock, chance } of this.windows()) {
      clock.hold();
      chance.beginAnew();
    }
    for (const move of this.moves()) {
      if (move.effect?.getComputedTiming().endTime === Number.POSITIVE_INFINITY) move.currentTime = 0;
      else move.finish();
    }
    await drawn();
  }

  /** Lets everything follow from a command, and arrive. */
  async settle(): Promise<void> {
    await turn();
    await this.whenArrived();
  }

  /** False when nothing had to be done. */
  async advance(ms: number): Promise<boolean> {
    const moves = this.moves();
    const clips = await this.clips.advance(ms, this.all('video'));
    const drawings = this.drawings.advance(ms, this.all('svg'));
    const images = await this.images.advance(ms, this.all('img'));
    let hasMoved = moves.length + clips + drawings + images > 0;
    for (const move of moves) move.currentTime = Number(move.currentTime) + ms * move.playbackRate;
    if (hasMoved) await drawn(); // then everybody knows what has ended
    for (const { clock } of this.windows()) hasMoved = (await clock.advance(ms, turn)) || hasMoved;
    await this.whenArrived();
    return hasMoved;
  }

  /** Goes along a way that has just begun until something moves. */
  async measure(): Promise<Way> {
    this.ends = [];
    for (let time = 0; time < LONGEST_LOOK_MS && this.ends.length === 0; time += LOOK_MS) {
      await this.advance(LOOK_MS);
      this.moves();
    }
    return { moves: this.ends.length > 0, length: Math.max(0, ...this.ends) };
  }

  private all<Tag extends keyof Found>(tag: Tag): Found[Tag][] {
    return this.windows().flatMap((filmed) => allIn(filmed, tag));
  }

  private windows(): Filmed[] {
    for (const [window] of this.filmed) if (window.closed) this.filmed.delete(window);
    return [...this.filmed.values()];
  }

  /** All animations on their way. What has ended, or was cancelled, is left alone. */
  private moves(): Animation[] {
    const found = this.windows().flatMap(({ window: { document }, trees }) =>
      [document, ...trees].flatMap((tree) => tree.getAnimations()),
    );
    for (const move of found) {
      if (this.seen.has(move)) continue;
      this.seen.add(move);
      const { delay, duration } = move.effect!.getTiming();
      this.ends.push((Number(delay) || 0) + (Number(duration) || 0));
    }
    return found.filter(({ playState }) => playState === 'running');
  }

  private async whenArrived(): Promise<void> {
    for (; this.patience > 0 && this.windows().some(isWaiting); this.patience -= PAUSE_MS) {
      await sleep(PAUSE_MS);
    }
    this.drawings.hold(this.all('svg'));
    await this.images.hold(this.all('img'));
  }
}

interface Found {
  img: HTMLImageElement;
  svg: SVGSVGElement;
  video: HTMLVideoElement;
}

const allIn = <Tag extends keyof Found>({ window: { document }, trees }: Filmed, tag: Tag): Found[Tag][] =>
  [document, ...trees].flatMap((tree) => [...tree.querySelectorAll<Found[Tag]>(tag)]);

function isWaiting(filmed: Filmed): boolean {
  const { window, fetching } = filmed;
  const isComing = ({ networkState, readyState, NETWORK_LOADING, HAVE_CURRENT_DATA }: HTMLVideoElement) =>
    networkState === NETWORK_LOADING && readyState < HAVE_CURRENT_DATA;
  return (
    fetching > 0 ||
    window.document.fonts.status === 'loading' ||
    allIn(filmed, 'img').some(({ complete }) => !complete) ||
    allIn(filmed, 'video').some(isComing)
  );
}

const drawn = () => new Promise(requestAnimationFrame);

const channel = new MessageChannel();
/** Lets everything happen that follows from what has just happened. */
const turn = () =>
  new Promise<void>((resolve) => {
    channel.port1.onmessage = () => resolve();
    channel.port2.postMessage(0);
  });
