import type { ActionResult, GraphicPage, LoadOptions, OgrafGraphic } from '../../shared/graphicPage.ts';
import { getSchemaDefaults } from '../../shared/schemaDefaults.ts';

interface RuntimePage extends GraphicPage {
  initializeOgraf(options: LoadOptions): Promise<ActionResult>;
}

const RESOLUTION = { width: 1920, height: 1080 };

/** Shows the OGraf graphic whose manifest the address names, with the same window globals as a page of its own. */
async function createGraphic(): Promise<{ graphic: OgrafGraphic & HTMLElement; defaults: object }> {
  const manifestUrl = new URL(new URLSearchParams(location.search).get('manifest') ?? '', location.origin);
  if (manifestUrl.origin !== location.origin) throw new Error('The graphic must be on this server.');
  const answer = await fetch(manifestUrl);
  if (!answer.ok) throw new Error(`The manifest answers ${answer.status}.`);
  const manifest = await answer.json();
  const { default: Graphic } = await import(/* @vite-ignore */ new URL(manifest.main, manifestUrl).href);
  if (!customElements.getName(Graphic)) customElements.define('ograf-graphic', Graphic);
  const graphic = document.createElement(customElements.getName(Graphic)!) as OgrafGraphic & HTMLElement;
  document.body.append(graphic);
  return { graphic, defaults: Object(getSchemaDefaults(manifest.schema)) };
}

const created = createGraphic();
let loading: Promise<ActionResult> | undefined;

/** Loads the graphic once; a page that frames this one may do it with its own data. */
async function load({ data, ...options }: LoadOptions): Promise<ActionResult> {
  const { graphic, defaults } = await created;
  const all = { ...defaults, ...data };
  if (loading) {
    await loading;
    return graphic.updateAction({ data: all });
  }
  loading = graphic.load({
    renderType: 'realtime',
    renderCharacteristics: { resolution: RESOLUTION },
    ...options,
    data: all,
  });
  const result = await loading;
  page.ografComponent = graphic;
  return result;
}

const page = window as unknown as RuntimePage;
page.initializeOgraf = load;
page.ografReady = load({});
