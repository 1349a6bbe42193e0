import type { DesignerDocument } from '../../shared/designer/document.ts';
import { designerGraphicModuleSource, FONT_SERVICE, PLAYER_PATH } from '../../shared/designer/moduleSource.ts';
import { sanitizeDesignerDocument } from '../../shared/designer/sanitizeDocument.ts';
import type { OgrafGraphic } from '../../shared/graphicPage.ts';
import { Picture } from './Picture.ts';
import textUnits from './textUnits.ts';

/** The picture in which one draws: `show` the document after each change, `goTo` any time of it. */
export const createPicture = (host: HTMLElement) =>
  new Picture(host.shadowRoot ?? host.attachShadow({ mode: 'open' }), textUnits, FONT_SERVICE);

/** Each has a tag of its own. */
let made = 0;

/** The very graphic that a save of this document would write, to be loaded and played. */
export async function createDesignedGraphic(document: DesignerDocument): Promise<HTMLElement & OgrafGraphic> {
  const answer = await fetch(PLAYER_PATH);
  if (!answer.ok) throw new Error(`The player of designed graphics answers ${answer.status}.`);
  const source = designerGraphicModuleSource(sanitizeDesignerDocument(document, document.name), await answer.text());
  const address = URL.createObjectURL(new Blob([source], { type: 'text/javascript' }));
  try {
    const { default: Graphic } = await import(/* @vite-ignore */ address);
    customElements.define(`torva-designed-${++made}`, Graphic);
    return new Graphic();
  } finally {
    URL.revokeObjectURL(address);
  }
}
