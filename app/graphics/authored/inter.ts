import { fontsFrom } from '../../shared/fontNames.ts';
import { bringFamilies } from '../fonts.ts';
import { inTime } from '../inTime.ts';
import { SERVER } from '../server.ts';
import { addStylesheet } from '../stylesheets.ts';

export const FONTS = fontsFrom('Inter');

/** Brings the font that graphics have until somebody chooses another, and those for the letters that it lacks. */
export async function bringInter(text: string): Promise<void> {
  const sheets = [addStylesheet(new URL('/css/inter.css', SERVER).href), bringFamilies(text)];
  const loaded = Promise.all(sheets).then(() => document.fonts.load(`42px ${FONTS}`, text));
  await inTime(
    loaded.catch(() => undefined),
    () => {},
  );
}
