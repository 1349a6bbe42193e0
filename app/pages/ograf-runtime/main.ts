import {
  type ActionResult,
  type GraphicData,
  type GraphicPage,
  type LoadOptions,
  type OgrafGraphic,
  succeeded,
} from '../../shared/graphicPage.ts';
import { getSchemaDefaults } from '../../shared/schemaDefaults.ts';

const RESOLUTION = { width: 1920, height: 1080 };
const TEMPLATE_FOLDERS = ['/templates/', '/UserTemplates/'];

/** Whoever links to this page names the manifest, and it names the module: only installed templates may run here. */
function installed(address: string, base: string | URL): URL {
  const url = new URL(address, base);
  const isInstalled = url.origin === location.origin && TEMPLATE_FOLDERS.some((path) => url.pathname.startsWith(path));
  if (!isInstalled) throw new Error('The graphic must be a template installed on this server.');
  return url;
}

/** Shows the OGraf graphic that the address names or stands beside, with the same window globals as a page of its own. */
async function createGraphic(): Promise<OgrafGraphic> {
  const named = new URLSearchParams(location.search).get('manifest');
  const manifestUrl = installed(named ?? 'manifest.ograf.json', location.href);
  const answer = await fetch(manifestUrl);
  if (!answer.ok) throw new Error(`The manifest answers ${answer.status}.`);
  const manifest = await answer.json();
  const { default: Graphic } = await import(/* @vite-ignore */ installed(manifest.main, manifestUrl).href);
  if (!customElements.getName(Graphic)) customElements.define('ograf-graphic', Graphic);
  const graphic = document.createElement(customElements.getName(Graphic)!) as OgrafGraphic & HTMLElement;
  document.body.append(graphic);
  return toldByManifest(graphic, manifest.schema ?? {});
}

interface DataSchema {
  properties?: object;
  additionalProperties?: unknown;
}

/** Whatever it is told, the graphic gets its whole data, and nothing that it would refuse: only its manifest knows. */
function toldByManifest(graphic: OgrafGraphic, schema: DataSchema): OgrafGraphic {
  const { properties = {}, additionalProperties: others = true } = schema;
  const defaults = Object(getSchemaDefaults(schema));
  const isTaken = ([name, value]: [string, unknown]) =>
    Object.hasOwn(properties, name) ? value !== null : others === true;
  const dataFor = (data: GraphicData = {}) =>
    Object.fromEntries(Object.entries({ ...defaults, ...data }).filter(isTaken));
  const [load, update] = [graphic.load.bind(graphic), graphic.updateAction.bind(graphic)];
  graphic.load = (options) => load({ ...options, data: dataFor(options.data) });
  graphic.updateAction = (options) => update({ ...options, data: dataFor(options.data) });
  return graphic;
}

const page = window as GraphicPage;
const created = createGraphic();
let loading: Promise<ActionResult | undefined> | undefined;

/** Loads the graphic once, with what the first who asks for it gives. */
function load(options: LoadOptions): Promise<ActionResult | undefined> {
  loading ??= created.then(async (graphic) => {
    const characteristics = { resolution: RESOLUTION };
    const result = await graphic.load({ renderType: 'realtime', renderCharacteristics: characteristics, ...options });
    succeeded(result);
    page.ografComponent = graphic;
    return result;
  });
  return loading;
}

page.initializeOgraf = async (options) => {
  const isFirst = !loading;
  const result = await load(options);
  return isFirst ? result : (await created).updateAction({ data: options.data ?? {} });
};
Object.defineProperty(page, 'ografReady', { get: () => load({}) });
