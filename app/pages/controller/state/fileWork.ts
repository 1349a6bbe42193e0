import type { MediaClip } from '../../../shared/media.ts';
import type { MediaChange, MediaChangeAnswer, TransferAnswer, TransferRequest } from '../../../shared/mediaLibrary.ts';
import { post, request } from '../../shared/api.ts';
import { slowly } from '../../shared/slowly.ts';
import { createStore } from '../../shared/store.ts';
import { clipIn, fileKey, fileName } from '../model/clip.ts';
import { CLIP } from '../model/rundown.ts';
import { addressOf, type Connection } from './connections.ts';
import { attempt, desk } from './desk.ts';
import { edit } from './edits.ts';
import { keepItem, library } from './library.ts';

/** A share may sleep. */
const PATIENCE_MS = 60_000;
const COPY_MS = 24 * 60 * 60 * 1000;

const addressIn = (id: number) => `${addressOf(id)}/media-library`;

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
  if (!answer) return;
  keepItem(answer.item);
  if (answer.item.path !== path) follow(file, answer.item.path, answer.item.virtualFolder);
}

/** The rundown and the open sheet go along with a file that was moved. */
function follow(file: MediaClip, path: string, virtualFolder: string): void {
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
  return answer?.folder;
}

/** Copies that are on their way, by `copyKey`. */
export const copying = createStore<{ keys: ReadonlySet<string> }>({ keys: new Set() });
type Named = Pick<MediaClip, 'connectionId' | 'path'>;
export const copyKey = (file: Named, { id }: Connection) => `${fileKey(file)} ${id}`;

export async function copyFile(file: Named, mediaId: string, destination: Connection): Promise<void> {
  const key = copyKey(file, destination);
  const { connectionId, path } = file;
  const body: TransferRequest = { destinationId: destination.id, path, mediaId, name: fileName(path) };
  copying.set({ keys: new Set([...copying.get().keys, key]) });
  const answer = await attempt(`${fileName(path)} was not copied to ${destination.name}`, () =>
    slowly(() => request<TransferAnswer>(`${addressIn(connectionId)}/transfer`, { body, timeout: COPY_MS })),
  );
  copying.set({ keys: new Set([...copying.get().keys].filter((other) => other !== key)) });
  if (answer) keepItem(answer.confirmation);
}
