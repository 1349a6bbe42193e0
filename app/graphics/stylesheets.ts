const sheets = new Map<string, Promise<void>>();

/** Once per page: font faces count for the document, not for the graphic's own tree. */
export function addStylesheet(href: string, id = ''): Promise<void> {
  const known = sheets.get(href);
  if (known) return known;
  const link = Object.assign(document.createElement('link'), { id, rel: 'stylesheet', href });
  const loaded = new Promise<void>((resolve) => {
    link.onload = link.onerror = () => resolve();
  });
  document.head.append(link);
  sheets.set(href, loaded);
  return loaded;
}
