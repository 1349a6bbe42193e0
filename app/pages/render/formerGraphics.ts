import { bringLetters } from '../../graphics/fonts.ts';
import { inTime } from '../../graphics/inTime.ts';
import { fontsFrom } from '../../shared/fontNames.ts';
import type { GraphicData, OgrafGraphic } from '../../shared/graphicPage.ts';

/** What the pages of graphics that are made here call them. */
const MADE_HERE = /^torva-(created-.*|designed-graphic)$/;

/**
 * Graphics that were made here carry the player of their time with them. Those that don't wait for the letters of a new
 * text yet would show boxes: the output brings the letters before it tells them.
 */
export async function bringLettersFirst(graphic: OgrafGraphic, data: GraphicData): Promise<void> {
  const { localName, ownerDocument } = graphic as OgrafGraphic & HTMLElement;
  if (graphic.waitsForLetters || !MADE_HERE.test(localName)) return;
  await inTime(bringLetters(Object.values(data).join(' '), fontsFrom('Inter'), [], ownerDocument));
}
