/** One tag of a document and what follows it. Devices send markup that no strict parser takes, or only part of it. */
export interface Tag {
  /** In lower case. */
  name: string;
  attributes: Record<string, string>;
  isEnd: boolean;
  /** What stands between this tag and the next one. */
  text: string;
  /** All of it as it was sent. */
  raw: string;
  /** Where in the list the element ends, when it has content. */
  endsAt?: number;
}

const NAME = /^\/?([a-z_][\w:.-]*)/i;
const TAG = /^[^>"]*(?:"[^"]*"[^>"]*)*>/;
const ATTRIBUTE = /(?<![\w:.-])([a-z_:][\w:.-]*)\s*=\s*"([^"]*)"/gi;

/** Every tag of a text, in one pass, whatever is missing from it. */
export function tagsIn(text: string): Tag[] {
  const tags = text.split('<').slice(1).flatMap(readTag);
  const ends = new Map<string, number>();
  for (let at = tags.length - 1; at >= 0; at -= 1) {
    const tag = tags[at]!;
    if (tag.isEnd) ends.set(tag.name, at);
    else if (!isEmptyElement(tag)) tag.endsAt = ends.get(tag.name);
  }
  return tags;
}

function readTag(raw: string): Tag | [] {
  const name = NAME.exec(raw)?.[1]?.toLowerCase();
  if (!name) return [];
  const length = TAG.exec(raw)?.[0].length ?? raw.indexOf('>') + 1;
  if (length === 0) return [];
  const isEnd = raw.startsWith('/');
  return {
    name,
    attributes: isEnd ? {} : parseXmlAttributes(raw.slice(0, length)),
    isEnd,
    text: raw.slice(length),
    raw,
  };
}

const isEmptyElement = ({ raw, text }: Tag) => raw.charAt(raw.length - text.length - 2) === '/';

/** The attributes of a start tag; only those in double quotes count, and the last of a name. */
export function parseXmlAttributes(tag: string): Record<string, string> {
  const attributes: Record<string, string> = Object.create(null);
  for (const [, name, value] of tag.matchAll(ATTRIBUTE)) attributes[name!] = decodeXml(value!);
  return attributes;
}

const ENTITIES: Record<string, string> = { lt: '<', gt: '>', amp: '&', quot: '"', apos: "'" };

export function decodeXml(text: string): string {
  if (!text.includes('&')) return text;
  return text.replace(/&(?:#x([\da-f]{1,6})|#(\d{1,7})|(lt|gt|amp|quot|apos));/gi, (whole, hex, decimal, name) => {
    if (name) return ENTITIES[name.toLowerCase()]!;
    const code = hex ? Number.parseInt(hex, 16) : Number(decimal);
    return code <= 0x10ffff ? String.fromCodePoint(code) : whole;
  });
}

/** Elements of these names with what is inside them; one that never ends has nothing inside. */
export function* elementsIn(tags: Tag[], ...names: string[]): Generator<{ tag: Tag; content: Tag[] }> {
  for (let at = 0; at < tags.length; at += 1) {
    const tag = tags[at]!;
    if (tag.isEnd || !names.includes(tag.name)) continue;
    yield { tag, content: tag.endsAt === undefined ? [] : tags.slice(at + 1, tag.endsAt) };
    at = tag.endsAt ?? at;
  }
}

/** The first of these attributes that says something. */
export const firstOf = ({ attributes }: Tag, ...names: string[]): string =>
  names.map((name) => attributes[name]).find(Boolean) ?? '';
