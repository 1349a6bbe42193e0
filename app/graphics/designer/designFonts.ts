import type { DesignerDocument } from '../../shared/designer/document.ts';
import { FAMILIES, quoted } from '../../shared/fontNames.ts';
import { bringLetters } from '../fonts.ts';
import { SERVER } from '../server.ts';
import { addStylesheet } from '../stylesheets.ts';

/** Every text may have Inter. Every computer has the others, or something that stands in for them. */
const PRESENT = ['Inter', 'Arial', 'Helvetica', 'Verdana', 'Georgia', 'Times New Roman', 'Courier New', 'Impact'];

/**
 * Brings a document's fonts into the page, once for all graphics in it. Settles when texts can be read in those of our
 * server.
 */
export async function bringFonts({ layers }: DesignerDocument, texts: string, fontService: string): Promise<void> {
  const files = new Map<string, string>();
  for (const { type, states, timelineKeyframes } of layers) {
    if (type !== 'text') continue;
    const looks = [states.start, states.hold, states.end, ...timelineKeyframes.map(({ state }) => state)];
    for (const { fontFamily, fontFile } of looks) files.set(fontFamily, fontFile || files.get(fontFamily) || '');
  }
  const wanted = [...files].filter(([family, file]) => file || !PRESENT.includes(family));
  await Promise.all(wanted.map(([family, file]) => bringFont(family, file, fontService)));
  const ours = wanted.flatMap(([family, file]) => (file ? quoted(family) : []));
  await bringLetters(texts, [...ours, quoted('Inter'), FAMILIES].join());
}

async function bringFont(family: string, file: string, fontService: string): Promise<void> {
  const id = `torva-designed-font-${family.toLowerCase().replace(/[^a-z0-9]+/g, '-')}`;
  if (document.getElementById(id)) return;
  const address = new URL(`/fonts/${file}`, SERVER).href;
  if (file.endsWith('.css')) return addStylesheet(address, { id });
  if (file) {
    // One file is the font in all its weights: no browser is to thicken it.
    const face = `font-family: ${quoted(family)}; font-weight: 100 900; src: url(${JSON.stringify(address)})`;
    document.head.append(Object.assign(document.createElement('style'), { id, textContent: `@font-face { ${face} }` }));
    return;
  }
  void addWebFont(family, id, fontService);
}

/** Nobody waits for an outside service: not even the page's load event, behind which the graphic is played. */
async function addWebFont(family: string, id: string, fontService: string): Promise<void> {
  if (document.readyState !== 'complete') {
    await new Promise((loaded) => window.addEventListener('load', loaded, { once: true }));
  }
  const name = new URLSearchParams({ family }).toString();
  const weights = 'wght@300;400;500;600;700;800;900';
  await addStylesheet(`${fontService}/css2?${name}:${weights}&display=swap`, { id });
}
