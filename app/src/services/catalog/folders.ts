import { firstPreviews, type Place } from '../../repositories/catalog/CatalogSearch.ts';
import { asText } from '../../utils/looseValues.ts';

/** A folder as its parent shows it, with all that lies in it and in the folders below. */
export interface FolderSummary extends Place {
  name: string;
}

export const folderPath = (value: unknown): string =>
  asText(value)
    .replaceAll('\\', '/')
    .replace(/^\/+|\/+$/g, '');

/** The folder that a file lies in: where its path says so, or where its source shows it. */
export function placeOf(relativePath: string, virtualFolder: string): string {
  const end = relativePath.lastIndexOf('/');
  if (end > 0 && !ODD.test(relativePath)) return relativePath.slice(0, end);
  const path = folderPath(relativePath);
  return path.includes('/') ? path.slice(0, path.lastIndexOf('/')) : folderPath(virtualFolder);
}

/** Written by nobody here. */
const ODD = /^\/|\\/;

const { compare } = new Intl.Collator(undefined, { sensitivity: 'base' });

/** The folders right below a parent, by name. Sources also tell of folders without files. */
export function foldersBelow(
  parent: string,
  places: Place[],
  told: Pick<Place, 'path' | 'changed'>[],
): FolderSummary[] {
  const start = parent && `${parent}/`;
  const folders = new Map<string, FolderSummary>();
  const folderOf = (path: string): FolderSummary | null => {
    const name = path.startsWith(start) && path.slice(start.length).split('/', 1)[0];
    if (!name) return null;
    const known = folders.get(name);
    if (known) return known;
    const folder = { name, path: start + name, count: 0, created: null, changed: null, previews: [] };
    folders.set(name, folder);
    return folder;
  };
  for (const { path, count, created, changed, previews } of places) {
    const folder = folderOf(path);
    if (!folder) continue;
    folder.count += count;
    folder.created = chosen(Math.min, folder.created, created);
    folder.changed = chosen(Math.max, folder.changed, changed);
    folder.previews = firstPreviews([...folder.previews, ...previews]);
  }
  for (const { path, changed } of told) {
    const folder = folderOf(path);
    if (folder?.path === path) folder.changed = chosen(Math.max, folder.changed, changed);
  }
  return [...folders.values()].sort((a, b) => compare(a.name, b.name));
}

const chosen = (choose: typeof Math.min, one: number | null, other: number | null): number | null =>
  one === null || other === null ? (one ?? other) : choose(one, other);
