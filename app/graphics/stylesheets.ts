const sheetsOf = new WeakMap<Document, Map<string, Promise<void>>>();

/** Once per page: font faces count for the document, not for the graphic's own tree. */
export function addStylesheet(href: string, { id = '', page = document } = {}): Promise<void> {
  const sheets = sheetsOf.get(page) ?? new Map<string, Promise<void>>();
  sheetsOf.set(page, sheets);
  const known = sheets.get(href);
  if (known) return known;
  const link = Object.assign(page.createElement('link'), { id, rel: 'stylesheet', href });
  const loaded = new Promise<void>((resolve) => {
    link.onload = link.onerror = () => resolve();
  });
  page.head.append(link);
  sheets.set(href, loaded);
  return loaded;
}
