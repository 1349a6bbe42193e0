import { FAMILIES, quoted } from '../shared/fontNames.ts';
import type { GraphicFont } from '../shared/graphicPage.ts';
import { SERVER } from './server.ts';
import { addStylesheet } from './stylesheets.ts';

const MODULE = import.meta.url;
/** The big ones, which only such texts bring. Characters alone may be Chinese or Japanese: then the computer's language tells. */
const BIG_FAMILIES = [
  { script: /[\p{sc=Hiragana}\p{sc=Katakana}]/u, file: 'jp' },
  { script: /\p{sc=Hangul}/u, file: 'kr' },
  { script: /\p{sc=Han}/u, file: navigator.language.startsWith('ja') ? 'jp' : 'sc' },
  { script: /\p{Emoji_Presentation}|\uFE0F/u, file: 'emoji' },
];

const onServer = (name: string) => new URL(`/templates/_fonts/${name}.css`, SERVER).href;

/** What a text is set in that was made here. A shipped graphic has its fonts beside it. */
const MADE_HERE = [new URL('/css/inter.css', SERVER).href, onServer('common')];

/** Settles when a text can be read and measured in these families. The stylesheets tell of all but the big ones. */
export async function bringLetters(
  text: string,
  families: string,
  stylesheets = MADE_HERE,
  page = document,
): Promise<void> {
  const big = BIG_FAMILIES.filter(({ script }) => script.test(text)).map(({ file }) => onServer(file));
  await Promise.all([...stylesheets, ...big].map((sheet) => addStylesheet(sheet, { page })));
  // One that can't be had is no reason not to show the graphic, nor to do without the others.
  await page.fonts.load(`600 40px ${families}`, text).catch(() => othersIn(page));
}

async function othersIn({ fonts }: Document): Promise<void> {
  await Promise.allSettled([...fonts].map(({ status, loaded }) => status === 'loading' && loaded));
}

/** The same for a shipped graphic, in the font that the operator has chosen for all of them. */
export async function loadFonts(text: string, font: GraphicFont | null | undefined): Promise<void> {
  if (font?.file) addFace(font.family, new URL(font.file, document.baseURI).href);
  const stylesheets = [new URL('fonts.css', MODULE).href];
  if (font?.stylesheet) stylesheets.push(new URL(font.stylesheet, document.baseURI).href);
  await bringLetters(text, font ? `${quoted(font.family)},${FAMILIES}` : FAMILIES, stylesheets);
}

function addFace(family: string, source: string) {
  if ([...document.fonts].some((face) => face.family.replaceAll('"', '') === family)) return;
  document.fonts.add(new FontFace(family, `url(${JSON.stringify(source)})`));
}
