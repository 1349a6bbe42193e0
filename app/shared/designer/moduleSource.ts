import type { DesignerDocument } from './document.ts';

/** Where the server has the text that plays all designed graphics; it is a module only behind a document. */
export const PLAYER_PATH = '/js/authored/designed.mjs';

/** Where fonts come from that neither the computer nor the server has. */
export const FONT_SERVICE = 'https://fonts.googleapis.com';

/**
 * The module of a designed graphic: its document before the one player of them all. Footage was only there to draw by.
 */
export function designerGraphicModuleSource(document: DesignerDocument, player: string, fontService = FONT_SERVICE) {
  const played = { ...document, layers: document.layers.filter(({ type }) => type !== 'video') };
  return `const DOCUMENT = ${scriptJson(played)};
const FONT_SERVICE = ${scriptJson(fontService)};
${player}`;
}

/** A value as JSON that is whole in a script of any page. */
export function scriptJson(value: unknown): string {
  return JSON.stringify(value).replace(
    /[<\u2028\u2029]/g,
    (sign) => `\\u${sign.charCodeAt(0).toString(16).padStart(4, '0')}`,
  );
}
