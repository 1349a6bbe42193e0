import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import type { Protocol } from 'devtools-protocol';
import type { DevToolsSession } from '../browser/DevTools.ts';
import { insidePaintedPage } from './insidePaintedPage.ts';

interface PainterOptions {
  /** Of what it will paint: the browser draws nothing of another one. */
  origin: string;
  /** The page that paints the frame inside it. */
  painter: string;
  width: number;
  height: number;
  /** Points of the picture for each of the page, in both directions. */
  scale?: number;
}

/** Shows a painter page and gives the empty frame inside it; none in a browser that can't paint this way. */
export async function openPainter(
  session: DevToolsSession,
  { origin, painter, width, height, scale = 1 }: PainterOptions,
  whenShown: (url: string) => Promise<void> = async () => {},
): Promise<string | undefined> {
  await Promise.all([
    session.send('Page.enable'),
    session.send('Runtime.enable'),
    session.send('Page.setLifecycleEventsEnabled', { enabled: true }),
    session.send('Runtime.addBinding', { name: 'pictureMissing' }),
    session.send('Page.addScriptToEvaluateOnNewDocument', { source: insidePaintedPage }),
    // The browser takes some windows for hidden, and a hidden page paints nothing.
    session.send('Emulation.setFocusEmulationEnabled', { enabled: true }),
    session.send('Emulation.setDeviceMetricsOverride', { width, height, deviceScaleFactor: scale, mobile: false }),
  ]);
  const url = `${origin}/painter/${randomUUID()}`;
  await showPage(session, url, painter);
  await whenShown(url);
  const framed = once(session, 'Page.frameAttached') as Promise<[Protocol.Page.FrameAttachedEvent]>;
  const { result } = await session.send('Runtime.evaluate', { expression: 'painter.open()' });
  return result.value ? (await framed)[0].frameId : undefined;
}

/** Shows a page of our own at an address where the server has none. */
async function showPage(session: DevToolsSession, url: string, page: string): Promise<void> {
  const body = Buffer.from(page).toString('base64');
  session.once('Fetch.requestPaused', ({ requestId }) => {
    const responseHeaders = [{ name: 'Content-Type', value: 'text/html; charset=utf-8' }];
    session.tell('Fetch.fulfillRequest', { requestId, responseCode: 200, responseHeaders, body });
  });
  await session.send('Fetch.enable', { patterns: [{ urlPattern: url }] });
  const loaded = once(session, 'Page.loadEventFired');
  await session.send('Page.navigate', { url });
  await loaded;
  await session.send('Fetch.disable');
}
