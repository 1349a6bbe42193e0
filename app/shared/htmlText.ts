import { decodeHTML } from 'entities';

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
  ['title', /<\/title/gi],
];

const PARAGRAPH = /^\/?(p|h[1-6]|ul|ol|table|blockquote|pre)$/;
const BLOCK =
  /^\/?(address|article|aside|center|d[dlt]|div|fieldset|figcaption|figure|footer|form|header|hr|li|main|nav|section|tr)$/;
const CELL_END = /^\/t[dh]$/;
/** Stand where a line ends, and where an empty one follows. Wherever several blocks meet, that is one place. */
const [LINE_END, GAP] = ['\v', '\f'];

/** The text of an HTML mail, in the lines in which it is read. */
export function stripHtml(html: string | null | undefined): string {
  // some programs name the sign of a name as well: "&amp;nbsp;"
  return decodeHTML(replaceTags(html ?? '').replace(/&amp;/gi, '&'))
    .replace(/[^\S\n\v\f]+/g, ' ')
    .replace(/(\S) ?\n(?= ?[\v\f])/g, '$1') // what ends its line at the end of a block adds none
    .replace(/[\v\f][ \v\f]*/g, (place) => (place.includes(GAP) ? '\n\n' : '\n'))
    .replace(/ ?\n ?/g, '\n')
    .replace(/\n{3,}/g, '\n\n')
    .trim();
}

function signFor(tag: string): string {
  if (tag === 'br') return '\n';
  if (PARAGRAPH.test(tag)) return GAP;
  if (BLOCK.test(tag)) return LINE_END;
  return CELL_END.test(tag) ? ' ' : '';
}

/**
 * Puts signs in the place of the tags; the lines of the source itself mean nothing, but in "pre". However the HTML is
 * made, it is gone through once: a megabyte of "<" comes in the mail as well.
 */
function replaceTags(html: string): string {
  const endOfTag = nextIn(html, />/g);
  const endOfContent = new Map(WITH_CONTENT.map(([name, end]) => [name, nextIn(html, end)]));
  const tags = new RegExp(TAG);
  const pieces: string[] = [];
  let read = 0;
  let hasLines = false;
  const textTo = (end?: number) => {
    const text = html.slice(read, end);
    return hasLines ? text : text.replace(/\s+/g, ' ');
  };
  for (let tag = tags.exec(html); tag; tag = tags.exec(html)) {
    const name = tag[1]!.toLowerCase();
    const end = endOfTag(endOfContent.get(name)?.(tags.lastIndex) ?? tags.lastIndex);
    if (end === undefined) break;
    pieces.push(textTo(tag.index), signFor(name));
    if (name.endsWith('pre')) hasLines = name === 'pre';
    read = end + 1;
    tags.lastIndex = read;
  }
  return pieces.join('') + textTo();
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
