import type { MediaClip } from '../../../../shared/media.ts';
import type { CatalogChange } from '../../../../shared/mediaCatalog.ts';
import type {
  MediaChange,
  MediaChangeAnswer,
  MediaLibraryItem,
  TransferAnswer,
  TransferRequest,
} from '../../../../shared/mediaLibrary.ts';
import { post, request } from '../../../shared/api.ts';
import { inOrder } from '../../../shared/inOrder.ts';
import { readAgain } from '../../../shared/media/catalog.ts';
import { changeEntry, findEntry } from '../../../shared/media/catalogEntries.ts';
import type { CatalogFile } from '../../../shared/media/catalogNames.ts';
import { addressOf, type Connection } from '../../../shared/media/connections.ts';
import { fileKey, fileName } from '../../../shared/media/files.ts';
import { keepItem, library } from '../../../shared/media/library.ts';
import { mirrorSource, reloadSource } from '../../../shared/media/media.ts';
import { attempt } from '../../../shared/notices.ts';
import { slowly } from '../../../shared/slowly.ts';
import { createStore } from '../../../shared/store.ts';
import { desk } from '../desk.ts';
import type { CopiedFile } from './copies.ts';

/** A share may sleep. */
const SHARE_PATIENCE_MS = 60_000;
const COPY_MS = 24 * 60 * 60 * 1000;

type Named = Pick<MediaClip, 'connectionId' | 'path'>;

const addressIn = (id: number) => `${addressOf(id)}/media-library`;

export function openAbout(file: MediaClip): void {
  library.set({ about: file, turn: library.get().turn + 1 });
  desk.set({ sheet: 'file' });
}

/** One after the other: the next may be meant for a file that is just being moved. */
const road = inOrder();
/** The files that the next changes are meant for. One that is moved before its turn is looked for where it went. */
const waiting = new Set<{ file: MediaClip }>();

/** Its name, tags, folder, or whether it is hidden. Gives nothing when that wasn't stored. */
export async function changeFile(
  file: MediaClip,
  change: Omit<MediaChange, 'path'>,
): Promise<MediaLibraryItem | undefined> {
  const before = entryOf(file);
  const meant = { file };
  waiting.add(meant);
  let item: MediaLibraryItem | undefined;
  await road(async () => {
    waiting.delete(meant);
    item = await store(meant.file, change);
  });
  if (!item) return undefined;
  const { connectionId } = file;
  if (item.path !== file.path) await reloadSource(connectionId);
  else if (change.source) await mirrorSource(connectionId);
  await tellCatalog(item, (await before)?.entry.favorite ?? false);
  return item;
}

async function store(file: MediaClip, change: Omit<MediaChange, 'path'>): Promise<MediaLibraryItem | undefined> {
  const { connectionId, path } = file;
  const answer = await attempt(`${fileName(path)} was not changed`, () =>
    request<MediaChangeAnswer>(addressIn(connectionId), {
      method: 'PATCH',
      body: { path, ...change } satisfies MediaChange,
      timeout: SHARE_PATIENCE_MS,
    }),
  );
  if (!answer) return undefined;
  const { item } = answer;
  keepItem(item);
  if (item.path !== path) follow(file, item.path, item.virtualFolder);
  return item;
}

/** What people say of a file is found in the catalog as well; one that was moved is a new one there. */
async function tellCatalog(item: MediaLibraryItem, favorite: boolean): Promise<void> {
  const entry = await entryOf(item);
  const { name, tags } = library.get().known[fileKey(item)] ?? item;
  if (entry) await describe(entry, { name, tags, favorite: favorite || entry.entry.favorite });
}

const entryOf = (file: Named) => findEntry(file).catch(() => undefined);

/** Changes what the catalog says of a file. */
export async function describe(entry: CatalogFile, change: CatalogChange): Promise<void> {
  await attempt(`${fileName(entry.path)} can’t be found by its tags`, () => changeEntry(entry, change));
  readAgain();
}

export async function markFavorite(file: CatalogFile): Promise<void> {
  const favorite = !file.entry.favorite;
  await describe(file, { favorite });
}

/** The open sheet and the next changes go along with a file that was moved. */
function follow(file: MediaClip, path: string, virtualFolder: string): void {
  const now = { ...file, path, filename: path, virtualFolder };
  for (const meant of waiting) if (fileKey(meant.file) === fileKey(file)) meant.file = now;
  const { about } = library.get();
  if (about && fileKey(about) === fileKey(file)) library.set({ about: now });
}

export async function deleteFile({ connectionId, path }: MediaClip): Promise<void> {
  const options = { method: 'DELETE' as const, body: { path }, timeout: SHARE_PATIENCE_MS };
  await attempt(`${fileName(path)} was not deleted`, () => request(addressIn(connectionId), options));
}

/** The folder as the source has it. */
export async function makeFolder(connectionId: number, folder: string): Promise<string | undefined> {
  const answer = await attempt('The folder was not made', () =>
    post<{ folder: string }>(`${addressIn(connectionId)}/collections`, { folder }),
  );
  return answer?.folder;
}

/** Copies that are on their way, by `copyKey`. */
export const copying = createStore<{ keys: ReadonlySet<string> }>({ keys: new Set() });
export const copyKey = (file: Named, { id }: Connection) => `${fileKey(file)} ${id}`;

export async function copyFile(file: CopiedFile, mediaId: string, destination: Connection): Promise<void> {
  const key = copyKey(file, destination);
  const { connectionId, path, name } = file;
  const body: TransferRequest = { destinationId: destination.id, path, mediaId, name };
  copying.set({ keys: new Set([...copying.get().keys, key]) });
  const answer = await attempt(`${name} was not copied to ${destination.name}`, () =>
    slowly(() => request<TransferAnswer>(`${addressIn(connectionId)}/transfer`, { body, timeout: COPY_MS }), 'files'),
  );
  copying.set({ keys: new Set([...copying.get().keys].filter((other) => other !== key)) });
  if (answer) keepItem(answer.confirmation);
}
