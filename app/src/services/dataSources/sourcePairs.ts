const MOST_PAIRS = 800;
const MOST_NAMES_IN_PATH = 6;
const MOST_ITEMS = 25;
const MOST_MEMBERS = 80;
const LONGEST_ELEMENT_TEXT = 500;

type Pairs = Map<string, string>;

/** What a source answered, as flat names and texts that fields can be filled from. */
export function parseSourceToPairs(body: Uint8Array, contentType: string): Record<string, string> {
  const text = new TextDecoder('utf-8', { ignoreBOM: true }).decode(body);
  return Object.fromEntries(contentType.includes('json') ? pairsOfJson(text) : pairsOfElements(text));
}

function pairsOfJson(text: string): Pairs {
  const pairs: Pairs = new Map();
  try {
    flattenJson(JSON.parse(text), '', MOST_NAMES_IN_PATH, pairs);
  } catch {
    // What doesn't parse, a body that was cut included, has no pairs.
  }
  return pairs;
}

export function flattenJson(value: unknown, path: string, depth: number, pairs: Pairs): void {
  if (pairs.size >= MOST_PAIRS || depth < 0 || value === null) return;
  if (typeof value !== 'object') {
    const name = path || 'value';
    if (!pairs.has(name)) pairs.set(name, String(value));
    return;
  }
  const most = Array.isArray(value) ? MOST_ITEMS : MOST_MEMBERS;
  for (const name of Object.keys(value).slice(0, most)) {
    if (pairs.size >= MOST_PAIRS) return;
    flattenJson((value as Record<string, unknown>)[name], path ? `${path}.${name}` : name, depth - 1, pairs);
  }
}

const TAG_NAME = /[A-Za-z][A-Za-z0-9_.:\-\u2011]*/y;

/** Finds `<tag>text</tag>` in any markup. Each search only ever moves on, so no markup takes more than one pass. */
function pairsOfElements(text: string): Pairs {
  const pairs: Pairs = new Map();
  const nextTag = forwardSearch(text, '<');
  const nextTagEnd = forwardSearch(text, '>');
  const nextClose = forwardSearch(text, '<');

  function elementAt(start: number): { name: string; value: string; end: number } | undefined {
    TAG_NAME.lastIndex = start + 1;
    const name = TAG_NAME.exec(text)?.[0];
    if (!name || !/[\s>]/.test(text.charAt(TAG_NAME.lastIndex))) return undefined;
    const tagEnd = nextTagEnd(TAG_NAME.lastIndex);
    if (tagEnd < 0) return undefined;
    const close = nextClose(tagEnd + 1);
    const length = close - tagEnd - 1;
    if (length < 1 || length > LONGEST_ELEMENT_TEXT || !text.startsWith(`</${name}>`, close)) return undefined;
    return { name, value: text.slice(tagEnd + 1, close).trim(), end: close + name.length + 3 };
  }

  let start = nextTag(0);
  while (start >= 0 && pairs.size < MOST_PAIRS) {
    const element = elementAt(start);
    if (element?.value && !pairs.has(element.name)) pairs.set(element.name, element.value);
    start = nextTag(element?.end ?? start + 1);
  }
  return pairs;
}

function forwardSearch(text: string, character: string): (from: number) => number {
  let found = text.indexOf(character);
  return (from) => {
    if (found >= 0 && found < from) found = text.indexOf(character, from);
    return found;
  };
}
