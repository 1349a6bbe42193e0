import type { DesignerLayer } from '../../shared/designer/document.ts';
import type { GraphicData, GraphicPage } from '../../shared/graphicPage.ts';
import { SERVER } from '../server.ts';

const renderCharacteristics = { resolution: { width: 1920, height: 1080 } };

/**
 * A frame that shows another graphic, always as it is once it has come in. Settles when it is there; one that can't be
 * shown leaves the rest alone.
 */
export function openNested(
  frame: HTMLIFrameElement,
  layer: DesignerLayer,
  fieldsNow: () => GraphicData,
): Promise<void> {
  frame.title = layer.sourceTemplateName || layer.name || 'Source template';
  const opened = new Promise((done) => frame.addEventListener('load', done, { once: true }));
  frame.src = new URL(layer.templateSrc, SERVER).href;
  return opened.then(() => show(frame, layer, fieldsNow)).catch(() => undefined);
}

/** What a server says in place of a page isn't meant for viewers. */
function isMissing({ contentWindow }: HTMLIFrameElement): boolean {
  const [visit] = contentWindow!.performance.getEntriesByType('navigation') as PerformanceNavigationTiming[];
  return visit !== undefined && visit.responseStatus >= 400;
}

async function show(frame: HTMLIFrameElement, layer: DesignerLayer, fieldsNow: () => GraphicData): Promise<void> {
  if (isMissing(frame)) {
    frame.src = 'about:blank';
    return;
  }
  const page = frame.contentWindow as GraphicPage;
  if (layer.templateManifestUrl && page.initializeOgraf) {
    await page.initializeOgraf({ data: fieldsNow(), renderType: 'realtime', renderCharacteristics });
  } else {
    await page.ografReady;
  }
  // What was typed while it loaded, too.
  await page.ografComponent?.updateAction({ data: fieldsNow() });
  await page.ografComponent?.playAction({ skipAnimation: true });
}

export async function updateNested(frame: HTMLIFrameElement, data: GraphicData, skipAnimation: boolean): Promise<void> {
  try {
    await (frame.contentWindow as GraphicPage).ografComponent?.updateAction({ data, skipAnimation });
  } catch {
    // A page of another server, or one that fails: the layer stays as it is.
  }
}
