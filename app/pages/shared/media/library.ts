import type { MediaClip, MediaListingAnswer } from '../../../shared/media.ts';
import type {
  ListedMedia,
  MediaLibraryAnswer,
  MediaLibraryItem,
  MediaLibrarySync,
} from '../../../shared/mediaLibrary.ts';
import { request } from '../api.ts';
import { slowly } from '../slowly.ts';
import { createStore } from '../store.ts';
import { fileKey } from './files.ts';

/** What a source told last. */
export interface ToldListing {
  listing: MediaListingAnswer;
  /** Until then it is taken to have the same. */
  freshUntil: number;
  /** What of it the library and the catalog were told in turn. */
  sent: { library?: string; catalog?: string };
}

interface Library {
  /** What people have said of files, by `fileKey`. */
  known: Readonly<Record<string, MediaLibraryItem>>;
  /** The file whose sheet is open. */
  about: MediaClip | null;
  /** Counts the sheets, so that each begins afresh. */
  turn: number;
}

export const library = createStore<Library>({ known: {}, about: null, turn: 0 });

const ROOT = '/api/tricaster-connections/media-library';
const LIBRARY_PATIENCE_MS = 120_000;

let changes = 0;

export function keepItem(item: MediaLibraryItem): void {
  changes++;
  library.set({ known: { ...library.get().known, [fileKey(item)]: item } });
}

/** What the server has of all files. An answer that was on its way while one was changed is old: it is asked for anew. */
async function keepAnswer(ask: () => Promise<MediaLibraryAnswer>): Promise<void> {
  const before = changes;
  const { items } = await slowly(ask);
  if (changes === before) library.set({ known: Object.fromEntries(items.map((item) => [fileKey(item), item])) });
  else await readLibrary();
}

/** Without it, files still have the names and folders of their source. */
const readLibrary = (): Promise<void> =>
  keepAnswer(() => request<MediaLibraryAnswer>(ROOT, { timeout: LIBRARY_PATIENCE_MS })).catch(() => {});

let opening: Promise<void> | undefined;

/** Read once; from then on whatever changes it is kept here as well. */
export function openLibrary(): Promise<void> {
  opening ??= readLibrary();
  return opening;
}

/** Tells the library what a source has, when that is something new. */
export async function syncLibrary({ listing, sent }: ToldListing): Promise<void> {
  const { connection, clips, hasAllFiles, folders, unverifiedPaths } = listing;
  const body: MediaLibrarySync = {
    items: clips.map(listed),
    folders,
    connectionIds: [connection.id],
    markMissing: hasAllFiles && !unverifiedPaths.length,
  };
  const content = JSON.stringify(body);
  if (sent.library === content) return;
  sent.library = content;
  const sending = keepAnswer(() => request<MediaLibraryAnswer>(`${ROOT}/sync`, { body, timeout: LIBRARY_PATIENCE_MS }));
  await sending.catch(() => {
    sent.library = ''; // the next listing tells it again
  });
}

const listed = ({ connectionId, path, name, mediaId, virtualFolder, size, duration }: MediaClip): ListedMedia => ({
  connectionId,
  path,
  name,
  duration,
  ...(mediaId && { mediaId }),
  ...(virtualFolder !== undefined && { virtualFolder }),
  ...(size !== undefined && { size }),
});
