import { setTimeout as pause } from 'node:timers/promises';
import { DisconnectedError } from '../../platform/browser/DevTools.ts';
import { FilmPage, type FilmPageOptions } from '../../platform/film/FilmPage.ts';
import { within } from '../../utils/turns/within.ts';
import { isLocalAddress } from '../dataSources/publicNetwork.ts';
import type { ExportSettings } from './exportSettings.ts';

/** By its other addresses a browser doesn't tell the server that a page of another site asks. */
const LOOPBACK = /^127\.|^::1$/;

const LOAD_MS = 60_000;
const READY_MS = 30_000;
const ANSWER_MS = 60_000;

const LACKS_SCRIPTS = `document.readyState === 'complete' && !window.__torvaHandleUpdate`;

/** Has the film take every window inside the render page, before anything there looks at the time. */
const INSIDE_GRAPHICS = `(() => {
  try {
    for (let page = window; page !== page.parent; ) {
      page = page.parent;
      if (page.__torvaFilm) return page.__torvaFilm.take(window);
    }
  } catch {} // a page of another server
})()`;

/** How a graphic comes in or leaves, as far as it can be told before it is filmed. */
export interface Way {
  moves: boolean;
  length: number;
}

/** One graphic on a render page of its own, which does what it is told and waits in between. */
export class FilmedGraphic {
  /** Nothing was told or moved since the last picture. */
  private isStill = false;

  static async open(
    settings: ExportSettings,
    page: Pick<FilmPageOptions, 'by' | 'scale' | 'switches'>,
  ): Promise<FilmedGraphic> {
    const { port, strangersHost, width, height } = settings;
    const origin = `http://${strangersHost ?? 'localhost'}:${port}`;
    const name = `export-${port}`;
    const mayConnect = strangersHost
      ? (address: string, to: number) => (to === port && LOOPBACK.test(address)) || !isLocalAddress(address)
      : undefined;
    const opened = await FilmPage.open({ name, origin, width, height, inside: INSIDE_GRAPHICS, mayConnect, ...page });
    return new FilmedGraphic(settings, opened, `${origin}/1?headless=1`);
  }

  private constructor(
    private readonly settings: ExportSettings,
    readonly page: FilmPage,
    private readonly url: string,
  ) {}

  /** Loads the render page anew, and the graphic into it, which is not seen yet. */
  async load(): Promise<void> {
    await this.page.setMoving(true);
    await this.loadPage();
    await this.whenPageIsReady();
    const stable = this.run(`${this.command()}; return __torvaWaitForItemStable(${this.itemId})`);
    await inTime(READY_MS, stable, '[Recorder] Template iframe never became ready').catch((error: Error) => {
      if (error.cause) error.message = `The graphic could not be shown: ${error.message}`;
      throw error;
    });
  }

  /** From now on time passes only when it is told to. */
  async hold(): Promise<void> {
    await this.page.setMoving(false);
    await this.run('return __torvaFilm.hold()');
  }

  async play(): Promise<void> {
    this.isStill = false;
    await this.run(`${this.command('animate-in')}; return __torvaFilm.settle()`);
    const trouble = await this.run('return __torvaFilm.trouble');
    if (trouble) throw new Error(`The graphic ${trouble}`);
  }

  async stop(): Promise<void> {
    this.isStill = false;
    await this.run(`${this.command('animate-out')}; return __torvaFilm.settle()`);
  }

  /** What has left is taken off the picture, whatever it still shows. */
  async clear(): Promise<void> {
    this.isStill = false;
    await this.run(`document.getElementById('graphics').style.visibility = 'hidden'`);
  }

  async advance(ms: number): Promise<void> {
    if (await this.run(`return __torvaFilm.advance(${ms})`)) this.isStill = false;
  }

  async measure(): Promise<Way> {
    return (await this.run('return __torvaFilm.measure()')) as Way;
  }

  takePicture(): Promise<Buffer | undefined> {
    const taken = this.page.takePicture(this.isStill);
    this.isStill = true;
    return inTime(ANSWER_MS, taken, 'The graphic does not show a picture any more');
  }

  /** Runs in the render page; `graphic` is what the template's page offers. */
  run(code: string): Promise<unknown> {
    const graphic = `document.querySelector('#graphics > iframe')?.contentWindow.ografComponent`;
    const answered = this.page.run(`(async () => { const graphic = ${graphic}; ${code} })()`).catch(withoutStack);
    return inTime(ANSWER_MS, answered, 'The graphic does not answer any more');
  }

  private loadPage(): Promise<void> {
    return inTime(LOAD_MS, this.page.load(this.url), 'The render page did not load in time');
  }

  private async whenPageIsReady(): Promise<void> {
    const until = performance.now() + READY_MS;
    while (!(await this.page.run('window.__torvaReady !== undefined'))) {
      if (performance.now() > until) {
        console.warn('[Recorder] __torvaReady not detected, proceeding anyway');
        return;
      }
      await pause(50);
      // One script that did not arrive, and the page does nothing: it would never be ready.
      if (await this.page.run(LACKS_SCRIPTS)) await this.loadPage();
    }
  }

  private get itemId(): string {
    return JSON.stringify(String(this.settings.payload.itemId));
  }

  private command(animation?: 'animate-in' | 'animate-out'): string {
    return `__torvaHandleUpdate(${JSON.stringify({ ...this.settings.payload, animation })})`;
  }
}

/** An error of a page has its stack in its message. */
function withoutStack(error: Error): never {
  if (error instanceof DisconnectedError) throw error;
  throw new Error(error.message.split(/\n\s+at /)[0]!.replace(/^(Error: )+/, ''), { cause: error });
}

const inTime = <Result>(ms: number, work: Promise<Result>, problem: string): Promise<Result> =>
  within(ms, work, () => {
    throw new Error(problem);
  });
