import type { GraphicData, GraphicPage, OgrafGraphic } from '../../shared/graphicPage.ts';
import { sleep } from '../shared/sleep.ts';

/** HTML templates that are older than OGraf have no graphic, but functions of these names. */
interface FunctionPage {
  /** Takes the fields as JSON text. */
  update(fields: string): void;
  play(): void;
  /** Every window has one. */
  stop(): void;
}

/** Nothing tells when they have left. */
const WAY_OUT_MS = 2000;
const DONE = { statusCode: 200 };

/** What drives such a page like any other; nothing where it is none. */
export function graphicOfFunctions(window: GraphicPage): OgrafGraphic | undefined {
  const page = window as Partial<FunctionPage>;
  if (typeof page.play !== 'function' || typeof page.update !== 'function') return undefined;
  const { update, play, stop } = page as FunctionPage;
  const done = async () => DONE;
  return {
    load: done,
    updateAction: async ({ data }) => {
      update(JSON.stringify(fieldsIn(data)));
      return DONE;
    },
    playAction: async () => {
      play();
      return DONE;
    },
    stopAction: async () => {
      stop.call(window);
      await sleep(WAY_OUT_MS);
      return DONE;
    },
    customAction: done,
    dispose: done,
  };
}

/** They look for an element for each, so they are given no settings. */
function fieldsIn(data: GraphicData): Record<string, unknown> {
  const { placement, colors, newsSuitePalette, font, standardLogoWhiteUrl, standardLogoRgbUrl, ...fields } = data;
  return fields;
}
