const SIGNS: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;', "'": '&#39;' };

/** A text as it stands in a page's markup, between tags or in an attribute. */
export function escapeHtml(text: string | null | undefined): string {
  return (text ?? '').replace(/[&<>"']/g, (sign) => SIGNS[sign]!);
}

const TAG = /<(!--|[!?]|\/?[a-z][^\s/>]*)/gi;
/** What goes together with all that it holds, and where it ends. */
const WITH_CONTENT: [string, RegExp][] = [
  ['!--', /-->/g],
  ['style', /<\/style/gi],
  ['script', /<\/script/gi],
];

/**
 * Puts a text in the place of each tag, named as in "br" and "/p". However the HTML is made, it is gone through once: a
 * megabyte of "<" comes in the mail as well.
 */
export function replaceTags(html: string, textFor: (tag: string) => string): string {
  const endOfTag = nextIn(html, />/g);
  const endOfContent = new Map(WITH_CONTENT.map(([name, end]) => [name, nextIn(html, end)]));
  const tags = new RegExp(TAG);
  const pieces: string[] = [];
  let read = 0;
  for (let tag = tags.exec(html); tag; tag = tags.exec(html)) {
    const name = tag[1]!.toLowerCase();
    const end = endOfTag(endOfContent.get(name)?.(tags.lastIndex) ?? tags.lastIndex);
    if (end === undefined) break;
    pieces.push(html.slice(read, tag.index), textFor(name));
    read = end + 1;
    tags.lastIndex = read;
  }
  return pieces.join('') + html.slice(read);
}

/** Finds where a sign comes next. Asked for places further and further on, it looks at nothing twice. */
function nextIn(text: string, sign: RegExp): (from: number) => number | undefined {
  const search = new RegExp(sign);
  let found: number | undefined = -1;
  return (from) => {
    if (found !== undefined && found < from) {
      search.lastIndex = from;
      found = search.exec(text)?.index;
    }
    return found;
  };
}

/** A text of a page's markup, without tags, as it is read. */
export const readSigns = (text: string): string =>
  text
    .replace(/&nbsp;/gi, ' ')
    .replace(/&amp;/gi, '&')
    .replace(/&lt;/gi, '<')
    .replace(/&gt;/gi, '>')
    .replace(/&quot;/gi, '"')
    .replaceAll('&#39;', "'");

/** The text of an HTML mail. */
export function stripHtml(html: string | null | undefined): string {
  return readSigns(replaceTags(html ?? '', (tag) => (tag === 'br' ? '\n' : tag === '/p' ? '\n\n' : '')))
    .replace(/\n{3,}/g, '\n\n')
    .trim();
}
