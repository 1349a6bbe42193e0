/*
 * Changes, deletes and copies files that lie in a connected source, and keeps the page in step
 * with what the server answers. A change goes to the server first. Only with its answer do the
 * library, the rundown's clip rows, the open sheet and then the catalog follow, in that order.
 * Copies on their way stand in a store of their own, so that whatever shows them can watch it.
 */
import type { MediaClip } from '../../../shared/media.ts';
import type { CatalogChange } from '../../../shared/mediaCatalog.ts';
import type { MediaChange, MediaChangeAnswer, TransferAnswer, TransferRequest } from '../../../shared/mediaLibrary.ts';
import { post, request } from '../../shared/api.ts';
import { slowly } from '../../shared/slowly.ts';
import { createStore } from '../../shared/store.ts';
import type { CatalogFile } from '../model/catalog.ts';
import { clipIn, fileKey, fileName } from '../model/clip.ts';
import { CLIP } from '../model/rundown.ts';
import { changeEntry, findEntry, readAgain } from './catalog.ts';
import { addressOf, type Connection } from './connections.ts';
import { attempt, desk } from './desk.ts';
import { edit } from './edits.ts';
import { keepItem, library } from './library.ts';
import { mirrorSource, reloadSource } from './media.ts';

/** A share may sleep. */
const PATIENCE_MS = 60_000;
/**
 * A whole day, 86,400,000 ms, is the limit for one transfer, where the other long requests here
 * get a minute.
 */
const COPY_MS = 24 * 60 * 60 * 1000;

type Named = Pick<MediaClip, 'connectionId' | 'path'>;

const addressIn = (id: number) => `${addressOf(id)}/media-library`;

/**
 * The file is set before the sheet opens, so the sheet finds it there from the start.
 */
export function openAbout(file: MediaClip): void {
  library.set({ about: file });
  desk.set({ sheet: 'file' });
}

/** Its name, tags, folder, or whether it is hidden. */
export async function changeFile(file: MediaClip, change: Omit<MediaChange, 'path'>): Promise<void> {
  const { connectionId, path } = file;
  const answer = await attempt(`${fileName(path)} was not changed`, () =>
    request<MediaChangeAnswer>(addressIn(connectionId), {
      method: 'PATCH',
      body: { path, ...change } satisfies MediaChange,
      timeout: PATIENCE_MS,
    }),
  );
  // Without an answer nothing on the page has been touched yet, so there is nothing to take back.
  if (!answer) return;
  const { item } = answer;
  // The old entry has to be read before the source is reloaded or mirrored: it holds the favourite
  // mark, which the server's item is not asked for below.
  const before = await entryOf(file);
  keepItem(item);
  // A new path means the source's listing is out of date, so it is read again, which also tells
  // the catalog. A change that leaves the path alone needs at most a new snapshot from what is
  // already loaded.
  if (item.path !== path) {
    follow(file, item.path, item.virtualFolder);
    await reloadSource(connectionId);
  } else if (change.source) await mirrorSource(connectionId);
  // A file that was moved is a new one to the catalog.
  const { name, tags } = item;
  // Looked up by the path in the answer, and only after the awaits above, which give the catalog
  // its chance to learn that path.
  const entry = await entryOf({ connectionId, path: item.path });
  if (entry) await describe(entry, { name, tags, favorite: before?.entry.favorite ?? false });
}

/**
 * A lookup that fails counts as a file without an entry, so the change goes on without the
 * catalog.
 */
const entryOf = (file: Named) => findEntry(file).catch(() => undefined);

async function describe(entry: CatalogFile, change: CatalogChange): Promise<void> {
  // The catalog is read again whether or not this worked, so the page shows what it really holds.
  await attempt(`${fileName(entry.path)} can’t be found by its tags`, () => changeEntry(entry, change));
  readAgain();
}

export async function markFavorite(file: CatalogFile): Promise<void> {
  // Turns round the mark in the entry it was given, not one freshly read.
  const favorite = !file.entry.favorite;
  await describe(file, { favorite });
}

/** The rundown and the open sheet go along with a file that was moved. */
function follow(file: MediaClip, path: string, virtualFolder: string): void {
  // Several rows may play the same file, so each clip row with the old key gets the new path.
  for (const row of desk.get().rows) {
    if (row.template === CLIP && fileKey(clipIn(row)) === fileKey(file)) edit(row.id, { tricasterPath: path });
  }
  const { about } = library.get();
  if (about && fileKey(about) === fileKey(file))
    library.set({ about: { ...file, path, filename: path, virtualFolder } });
}

export async function deleteFile({ connectionId, path }: MediaClip): Promise<void> {
  const options = { method: 'DELETE' as const, body: { path }, timeout: PATIENCE_MS };
  await attempt(`${fileName(path)} was not deleted`, () => request(addressIn(connectionId), options));
}

/** The folder as the source has it. */
export async function makeFolder(connectionId: number, folder: string): Promise<string | undefined> {
  const answer = await attempt('The folder was not made', () =>
    post<{ folder: string }>(`${addressIn(connectionId)}/collections`, { folder }),
  );
  // Undefined tells the caller that no folder was made.
  return answer?.folder;
}

/** Copies that are on their way, by `copyKey`. */
export const copying = createStore<{ keys: ReadonlySet<string> }>({ keys: new Set() });
/**
 * The destination is part of the key, so one file can be on its way to connections 2 and 3 at once
 * as two separate copies.
 */
export const copyKey = (file: Named, { id }: Connection) => `${fileKey(file)} ${id}`;

export async function copyFile(file: Named, mediaId: string, destination: Connection): Promise<void> {
  const key = copyKey(file, destination);
  const { connectionId, path } = file;
  const body: TransferRequest = { destinationId: destination.id, path, mediaId, name: fileName(path) };
  copying.set({ keys: new Set([...copying.get().keys, key]) });
  const answer = await attempt(`${fileName(path)} was not copied to ${destination.name}`, () =>
    slowly(() => request<TransferAnswer>(`${addressIn(connectionId)}/transfer`, { body, timeout: COPY_MS })),
  );
  // The keys are read anew after the wait, because other copies may have started or ended
  // meanwhile. This runs before the answer is looked at, so a failed copy leaves the set too.
  copying.set({ keys: new Set([...copying.get().keys].filter((other) => other !== key)) });
  if (answer) keepItem(answer.confirmation);
}
