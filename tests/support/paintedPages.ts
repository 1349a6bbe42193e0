/*
 * Lets the engine run without a browser, on pictures drawn in advance and with helpers that are
 * real child processes. The engine opens a page through the platform; loading an address starts a
 * timer, and each tick emits the next picture as a paint event. The lists of opened pages and
 * started helpers come with the platform, so that a test can reach them.
 */
import { type ChildProcess, fork } from 'node:child_process';
import { EventEmitter } from 'node:events';
import { extname } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { EnginePlatform } from '../../app/src/ndi/EngineCore.ts';
import type {
  Bitmap,
  PaintedPage,
  PaintedPageEvents,
  PaintedPageOptions,
} from '../../app/src/platform/DesktopPlatform.ts';

const PICTURES = 4;

/** A page that needs no browser: a half transparent bar that moves, painted as often as the engine asks. */
export class SyntheticPage extends EventEmitter<PaintedPageEvents> implements PaintedPage {
  url = '';
  destroyed = false;
  readonly pid = process.pid;
  readonly scripts: string[] = [];
  readonly pictures: Bitmap[];
  fps: number;
  private timer?: NodeJS.Timeout;
  private painted = 0;

  constructor(readonly options: PaintedPageOptions) {
    super();
    this.fps = options.fps;
    // Drawn once and emitted in turn: a listener that wrote into a bitmap would alter its later
    // paints too.
    this.pictures = Array.from({ length: PICTURES }, (_, step) => barAt(options.width, options.height, step));
  }

  async load(url: string): Promise<void> {
    this.url = url;
    this.emit('loaded');
    this.setFps(this.fps);
  }

  setFps(fps: number): void {
    this.fps = fps;
    clearInterval(this.timer);
    // Before load there is no address, so only the rate is noted; load calls this again to begin.
    // At 50 fps the interval is 20 ms. Unref lets the process end while a page still paints.
    if (this.url && !this.destroyed) this.timer = setInterval(() => this.paint(), 1000 / fps).unref();
  }

  paint(bitmap = this.pictures[this.painted % PICTURES]!): void {
    this.painted += 1;
    this.emit('paint', bitmap);
  }

  setAudible(): void {}

  async run(script: string): Promise<unknown> {
    this.scripts.push(script);
    return undefined;
  }

  async capture(): Promise<Bitmap> {
    return this.pictures[0]!;
  }

  /** What a browser reports when the page's process dies. */
  crash(): void {
    clearInterval(this.timer);
    this.emit('gone', { reason: 'crashed' });
  }

  destroy(): void {
    this.destroyed = true;
    clearInterval(this.timer);
    this.emit('closed');
  }
}

/** Premultiplied orange at half strength on a quarter of the width; the rest is transparent. */
function barAt(width: number, height: number, step: number): Bitmap {
  const bgra = Buffer.alloc(width * height * 4);
  const pixels = new Uint32Array(bgra.buffer, bgra.byteOffset, width * height);
  const left = Math.floor((width * step) / PICTURES);
  // At a width of 1920, step 1 fills columns 480 to 959 of each row. A little-endian machine
  // stores the number low byte first: blue 0, green 0x40, red 0x80, alpha 0x80.
  for (let y = 0; y < height; y += 1) pixels.fill(0x80804000, y * width + left, y * width + left + width / PICTURES);
  return { width, height, bgra };
}

/** The engine's platform in plain Node: synthetic pages, real helper processes. */
export function syntheticPlatform(): EnginePlatform & { pages: SyntheticPage[]; helpers: ChildProcess[] } {
  const pages: SyntheticPage[] = [];
  const helpers: ChildProcess[] = [];
  return {
    pages,
    helpers,
    openPaintedPage: (options) => {
      const page = new SyntheticPage(options);
      pages.push(page);
      return page;
    },
    startHelper: (script, { env }) => {
      // The helper gets the extension that this module itself runs under, so the same script
      // address works from source and from a build to .js.
      const helper = fork(fileURLToPath(script).replace(/\.ts$/, extname(import.meta.url)), {
        serialization: 'advanced',
        stdio: ['ignore', 'pipe', 'pipe', 'ipc'],
        env: { ...process.env, ...env },
      });
      helpers.push(helper);
      return helper;
    },
  };
}
