import { inTime } from '../inTime.ts';
import { addStylesheet } from '../stylesheets.ts';

/** A module that a page made of a text has an address inside the server's. */
const SERVER = import.meta.url.replace(/^blob:/, '');

/** Brings the font that graphics have until somebody chooses another: few computers have it. */
export async function addInter(text: string): Promise<void> {
  const sheet = new URL('/css/inter.css', SERVER).href;
  const loaded = addStylesheet(sheet).then(() => document.fonts.load('42px Inter', text));
  await inTime(
    loaded.catch(() => undefined),
    () => {},
  );
}
