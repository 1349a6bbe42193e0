/** Tags as one line of text. One that has a comma of its own stands in quotes. */
export const lineOfTags = (tags: readonly string[]): string => tags.map(quoted).join(', ');

const quoted = (tag: string) => (/,|^"/.test(tag) ? `"${tag.replaceAll('"', '""')}"` : tag);

/** What somebody has made of the line. A quote that nobody closed ends with it. */
export const tagsIn = (line: string): string[] =>
  [...line.matchAll(/\s*(?:"((?:[^"]|"")*)(?:"|$)[^,]*|([^,]+))/g)]
    .map(([, whole, plain = '']) => whole?.replaceAll('""', '"') ?? plain.trim())
    .filter(Boolean);
