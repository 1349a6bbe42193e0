/*
 * Builds the folder view of the catalog in two steps. `foldersWithFiles` goes through the files
 * once and groups them by the folder they lie right in; `foldersBelow` then sums these groups up
 * for one parent. The second step leaves the folders of the first unchanged, so they can be kept
 * and used again for another parent.
 */
import { type CatalogSearch, FIRST_SHARED } from '../../repositories/catalog/CatalogSearch.ts';
import type { EntryRef, ScopeValues } from '../../repositories/catalog/rows.ts';
import { asText } from '../../utils/looseValues.ts';

/** A folder and what lies in it. Times are milliseconds since the epoch. */
export interface Folder {
  path: string;
  count: number;
  created: number | null;
  changed: number | null;
  previews: Preview[];
}

interface Preview extends EntryRef {
  order: number;
  name: string;
}

const MOST_PREVIEWS = 4;
const { compare } = new Intl.Collator(undefined, { sensitivity: 'base' });

/**
 * `\news\live\` gives `news/live`: no slash at either end, so paths can be compared as they are.
 */
export const folderPath = (value: unknown): string =>
  asText(value)
    .replaceAll('\\', '/')
    .replace(/^\/+|\/+$/g, '');

/** Every folder with what lies right in it. */
export function foldersWithFiles(search: CatalogSearch, scope: ScopeValues, sourceKey: string | null): Folder[] {
  const folders = new Map<string, Folder>();
  search.eachFile(scope, sourceKey, (order, id, name, path, shownIn, created, changed) => {
    const folder = folderIn(folders, shownIn === null ? path.slice(0, path.lastIndexOf('/')) : folderPath(shownIn));
    folder.count += 1;
    addTimes(folder, { created, changed });
    // Previews are in order, so the fourth is the last to be shown. A file that can't beat it is
    // skipped here without a sort; its count and times are in already.
    const last = folder.previews[MOST_PREVIEWS - 1];
    if (last && (order > last.order || (order === last.order && name >= last.name))) return;
    addPreviews(folder, [{ isShared: order >= FIRST_SHARED, id, order, name }]);
  });
  return [...folders.values()];
}

/** The folders right below a parent with all that lies in them, at any depth. Sources also tell of folders without files. */
export function foldersBelow(parent: string, withFiles: Folder[], told: Pick<Folder, 'path' | 'changed'>[]): Folder[] {
  const start = parent && `${parent}/`;
  const folders = new Map<string, Folder>();
  // With the parent `news`, `news/live/2024` gives `news/live`, while `newsroom` and `news` itself
  // give null. An empty parent gives the top folders.
  const folderAbove = (path: string): Folder | null => {
    const name = path.startsWith(start) && path.slice(start.length).split('/', 1)[0];
    return name ? folderIn(folders, start + name) : null;
  };
  for (const lower of withFiles) {
    const folder = folderAbove(lower.path);
    if (!folder) continue;
    folder.count += lower.count;
    addTimes(folder, lower);
    addPreviews(folder, lower.previews);
  }
  for (const { path, changed } of told) {
    const folder = folderAbove(path);
    // A folder that lies deeper makes the one above it appear, but lends it no time.
    if (folder?.path === path) addTimes(folder, { created: null, changed });
  }
  return [...folders.values()].sort((a, b) => compare(a.path, b.path));
}

function folderIn(folders: Map<string, Folder>, path: string): Folder {
  const known = folders.get(path);
  if (known) return known;
  const folder: Folder = { path, count: 0, created: null, changed: null, previews: [] };
  folders.set(path, folder);
  return folder;
}

/** The first creation and the last change count. */
function addTimes(folder: Folder, { created, changed }: Pick<Folder, 'created' | 'changed'>): void {
  // Nulls are passed over, as `Math.min` would take one for 0.
  if (created !== null) folder.created = Math.min(folder.created ?? created, created);
  if (changed !== null) folder.changed = Math.max(folder.changed ?? changed, changed);
}

function addPreviews(folder: Folder, previews: Preview[]): void {
  const inOrder = (a: Preview, b: Preview) =>
    a.order - b.order || Number(a.name > b.name) - Number(a.name < b.name) || a.id - b.id;
  // Four from each folder are enough: what isn't among its own first four can't be among the first
  // four of a larger one. The list is replaced and not changed, as the given one may belong to a
  // kept folder.
  folder.previews = [...folder.previews, ...previews].sort(inOrder).slice(0, MOST_PREVIEWS);
}
