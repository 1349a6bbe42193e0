import { inTime } from '../inTime.ts';
import { SERVER } from '../server.ts';
import { addStylesheet } from '../stylesheets.ts';

/** Brings the font that graphics have until somebody chooses another: few computers have it. */
export async function addInter(text: string): Promise<void> {
  const sheet = new URL('/css/inter.css', SERVER).href;
  const loaded = addStylesheet(sheet).then(() => document.fonts.load('42px Inter', text));
  await inTime(
    loaded.catch(() => undefined),
    () => {},
  );
}
