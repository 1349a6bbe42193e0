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

/** Brings the families in which a text can be read. */
export async function bringFamilies(text: string, common = onServer('common')): Promise<void> {
  const big = BIG_FAMILIES.filter(({ script }) => script.test(text)).map(({ file }) => onServer(file));
  await Promise.all([common, ...big].map((sheet) => addStylesheet(sheet)));
}

/** Settles when the text can be measured. */
export async function loadFonts(text: string, font: GraphicFont | null | undefined) {
  if (font?.file) addFace(font.family, new URL(font.file, document.baseURI).href);
  await Promise.all([
    bringFamilies(text, new URL('fonts.css', MODULE).href),
    font?.stylesheet && addStylesheet(new URL(font.stylesheet, document.baseURI).href),
  ]);

  const families = font ? `${quoted(font.family)},${FAMILIES}` : FAMILIES;
  // A font that can't be had is no reason not to show the graphic.
  await document.fonts.load(`600 40px ${families}`, text).catch(() => undefined);
}

function addFace(family: string, source: string) {
  if ([...document.fonts].some((face) => face.family.replaceAll('"', '') === family)) return;
  document.fonts.add(new FontFace(family, `url(${JSON.stringify(source)})`));
}
