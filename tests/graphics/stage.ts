import { createReadStream, existsSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { extname, join } from 'node:path';
import type { Browser, Page } from 'playwright-core';
import type { GraphicData, GraphicPage } from '../../app/shared/graphicPage.ts';
import { launchBrowser } from '../support/launchBrowser.ts';

const root = join(import.meta.dirname, '../..');
const ROOTS: Record<string, string> = {
  'templates/_fonts': join(root, 'dist/app/Templates/_fonts'),
  css: join(root, 'dist/app/web/public/css'),
  fonts: join(root, 'dist/app/Fonts'),
};
const TYPES: Record<string, string> = {
  '.html': 'text/html',
  '.mjs': 'text/javascript',
  '.css': 'text/css',
  '.woff2': 'font/woff2',
  '.jpg': 'image/jpeg',
};

export interface Stage {
  browser: Browser;
  /** Opens the real page of a graphic, loaded and not yet played. */
  open(page: string, data?: GraphicData): Promise<Page>;
  close(): Promise<void>;
}

/** Serves the built templates as the server does, and a browser that shows them. */
export async function openStage(templates = join(root, 'dist/app/Templates')): Promise<Stage> {
  const server = createServer((request, response) => {
    const path = decodeURIComponent(new URL(request.url ?? '/', 'http://localhost').pathname);
    const [, folder = '', name = ''] = /^\/(templates\/_fonts|templates|css|fonts)\/(.*)/.exec(path) ?? [];
    const file = folder ? join({ ...ROOTS, templates }[folder]!, name) : join(import.meta.dirname, path);
    if (!existsSync(file)) return response.writeHead(404).end('Not found');
    response.writeHead(200, { 'Content-Type': TYPES[extname(file)] ?? 'application/octet-stream' });
    createReadStream(file).pipe(response);
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const browser = await launchBrowser();
  const context = await browser.newContext({ viewport: { width: 1920, height: 1080 }, baseURL: origin });

  await context.addInitScript(watchTimers);
  await context.addInitScript(stopClock);

  return {
    browser,
    async open(path, data = {}) {
      const page = await context.newPage();
      page.on('pageerror', (error) => console.error(path, error));
      await page.goto(`/templates/${path}`);
      await page.evaluate(async (given) => {
        const { ografReady, ografComponent } = globalThis as GraphicPage;
        await ografReady;
        await (ografComponent ?? (globalThis as GraphicPage).ografComponent)!.updateAction({ data: given });
      }, data);
      return page;
    },
    async close() {
      await browser.close();
      server.close();
    },
  };
}

/**
 * Lets a test ask how many timers a graphic has running: `openTimers()`. None gives up what it waits for, as on a busy
 * machine it would, until a test takes its patience: `isPatient = false`.
 */
const watchTimers = `{
  const running = new Set(), { setTimeout: start, clearTimeout: stop } = window;
  window.isPatient = true;
  window.setTimeout = (work, ms = 0, ...rest) => {
    const wait = isPatient && ms >= 1000 ? 2 ** 31 - 1 : ms;
    const timer = start((...given) => { running.delete(timer); work(...given); }, wait, ...rest);
    running.add(timer);
    return timer;
  };
  window.clearTimeout = (timer) => { running.delete(timer); stop(timer); };
  window.setInterval = window.requestAnimationFrame = () => { throw new Error('Graphics move by Web Animations only'); };
  window.openTimers = () => running.size;
}`;

/** On stage it is always the same moment of the day, until a test says another: `setClock(hours, minutes)`. */
const stopClock = `{
  const RealDate = Date;
  let now;
  window.setClock = (...time) => { now = new RealDate(2027, 0, 14, ...time).getTime(); };
  window.setClock(19, 47, 38);
  window.Date = class extends RealDate {
    constructor(...given) { super(...(given.length ? given : [now])); }
    static now() { return now; }
  };
}`;
