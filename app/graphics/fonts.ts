import { quoted } from '../shared/fontNames.ts';
import type { GraphicFont } from '../shared/graphicPage.ts';
import { addStylesheet } from './stylesheets.ts';

/** Fonts that lie beside the graphic's module; the big ones of East Asia once for all, on the server. */
const MODULE = import.meta.url;
const OWN = new URL('fonts.css', MODULE);
/** Characters alone may be Chinese or Japanese: then the computer's language tells. */
const EAST_ASIAN = [
  { script: /[\p{sc=Hiragana}\p{sc=Katakana}]/u, file: 'jp' },
  { script: /\p{sc=Hangul}/u, file: 'kr' },
  { script: /\p{sc=Han}/u, file: navigator.language.startsWith('ja') ? 'jp' : 'sc' },
];
const FAMILIES = [
  'Instrument Sans',
  'Noto Sans',
  ...['Arabic', 'Hebrew', 'Devanagari', 'Thai', 'JP', 'KR', 'SC'].map((script) => `Noto Sans ${script}`),
]
  .map((family) => `'${family} Variable'`)
  .join();

/** Settles when the text can be measured. */
export async function loadFonts(text: string, font: GraphicFont | null | undefined) {
  const eastAsian = EAST_ASIAN.find(({ script }) => script.test(text));
  const sheets = [OWN.href];
  if (eastAsian) sheets.push(new URL(`/templates/_fonts/${eastAsian.file}.css`, MODULE).href);
  if (font?.stylesheet) sheets.push(new URL(font.stylesheet, document.baseURI).href);
  if (font?.file) addFace(font.family, new URL(font.file, document.baseURI).href);
  await Promise.all(sheets.map((sheet) => addStylesheet(sheet)));

  const families = font ? `${quoted(font.family)},${FAMILIES}` : FAMILIES;
  // A font that can't be had is no reason not to show the graphic.
  await document.fonts.load(`600 40px ${families}`, text).catch(() => undefined);
}

function addFace(family: string, source: string) {
  if ([...document.fonts].some((face) => face.family.replaceAll('"', '') === family)) return;
  document.fonts.add(new FontFace(family, `url(${JSON.stringify(source)})`));
}
