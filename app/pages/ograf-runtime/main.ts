import type { ActionResult, GraphicPage, LoadOptions, OgrafGraphic } from '../../shared/graphicPage.ts';
import { getSchemaDefaults } from '../../shared/schemaDefaults.ts';

interface RuntimePage extends GraphicPage {
  initializeOgraf(options: LoadOptions): Promise<ActionResult>;
}

const RESOLUTION = { width: 1920, height: 1080 };
const TEMPLATE_FOLDERS = ['/templates/', '/UserTemplates/'];

/** Whoever links to this page names the manifest, and it names the module: only installed templates may run here. */
function installed(address: string, base: string | URL): URL {
  const url = new URL(address, base);
  const isInstalled = url.origin === location.origin && TEMPLATE_FOLDERS.some((path) => url.pathname.startsWith(path));
  if (!isInstalled) throw new Error('The graphic must be a template installed on this server.');
  return url;
}

/** Shows the OGraf graphic whose manifest the address names, with the same window globals as a page of its own. */
async function createGraphic(): Promise<{ graphic: OgrafGraphic & HTMLElement; defaults: object }> {
  const manifestUrl = installed(new URLSearchParams(location.search).get('manifest') ?? '', location.origin);
  const answer = await fetch(manifestUrl);
  if (!answer.ok) throw new Error(`The manifest answers ${answer.status}.`);
  const manifest = await answer.json();
  const { default: Graphic } = await import(/* @vite-ignore */ installed(manifest.main, manifestUrl).href);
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
