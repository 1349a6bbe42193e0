import type { MediaClip, MediaDurationAnswer, MediaListingAnswer } from '../../../shared/media.ts';
import type { SharedSourceSnapshot } from '../../../shared/mediaCatalog.ts';
import { request, wordsOf } from '../../shared/api.ts';
import { inOrder } from '../../shared/inOrder.ts';
import { slowly } from '../../shared/slowly.ts';
import { steady } from '../../shared/steady.ts';
import { createStore } from '../../shared/store.ts';
import { nameInCatalog, snapshotItem } from '../model/catalog.ts';
import { fileKey } from '../model/clip.ts';
import { learnKeys, readAgain as readCatalog, sendSnapshot } from './catalog.ts';
import { addressOf, type Connection, connections, readConnections } from './connections.ts';
import { attempt } from './desk.ts';
import { library, openLibrary, syncLibrary } from './library.ts';
import { isOwnPool, readPool, scanPool } from './pool.ts';

interface Media {
  /** What lies in each source that has answered. */
  files: Readonly<Record<number, readonly MediaClip[]>>;
  /** The folders below each, also empty ones. */
  folders: Readonly<Record<number, readonly string[]>>;
  /** What a TriCaster has in its players, once somebody has asked. */
  playlists: Readonly<Record<number, readonly MediaClip[]>>;
  /** Why one doesn't. */
  away: Readonly<Record<number, string>>;
  /** Seconds by `lengthKey`; 0 when the file tells none. */
  lengths: Readonly<Record<string, number>>;
}

export const media = createStore<Media>({ files: {}, folders: {}, playlists: {}, away: {}, lengths: {} });

/** A folder with thousands of files, on a share that sleeps. */
const LISTING_MS = 120_000;

export const hasFiles = ({ sourceType }: Connection) => sourceType !== 'blackmagic_atem';

/** Files come and go while nobody looks, but reading thousands of them is work for their source. */
const FRESH_MS = 60_000;
const readAt = new Map<number, number>();

let opening: Promise<void> | undefined;

/** What the catalog knows is there at once. Then each source tells what it has, and one that hangs keeps only its own. */
export async function loadMedia(): Promise<void> {
  await readConnections().catch(() => {}); // strangers have none
  const sources = connections.get().list.filter(hasFiles);
  if (!sources.length) return;
  void openLibrary();
  await learnKeys(sources);
  readCatalog();
  opening ??= openPool();
  await opening;
  const isFresh = ({ id }: Connection) => steady() < (readAt.get(id) ?? Number.NEGATIVE_INFINITY) + FRESH_MS;
  await Promise.all(sources.filter((source) => !isFresh(source)).map(({ id }) => loadSource(id)));
}

/** Once for each load of the page; from then on it hears of changes. */
async function openPool(): Promise<void> {
  await readPool().catch(() => {}); // strangers have none
  void scanPool();
}

const loading = new Map<number, Promise<void>>();

function loadSource(id: number): Promise<void> {
  const running = loading.get(id) ?? readFiles(id).finally(() => loading.delete(id));
  loading.set(id, running);
  return running;
}

const due = new Map<number, Promise<void>>();

/** Of a source that somebody has looked at. What changes while it is read is read once more, all together. */
export async function reloadSource(id: number): Promise<void> {
  if (!media.get().files[id]) return;
  const next = due.get(id) ?? loadOnceMore(id);
  due.set(id, next);
  await next;
}

async function loadOnceMore(id: number): Promise<void> {
  await loading.get(id);
  due.delete(id);
  await loadSource(id);
}

async function readFiles(id: number): Promise<void> {
  try {
    const listing = await slowly(() =>
      request<MediaListingAnswer>(`${addressOf(id)}/media?source=filebrowser`, { timeout: LISTING_MS }),
    );
    const { [id]: _, ...away } = media.get().away;
    const { files, folders } = media.get();
    media.set({ files: { ...files, [id]: listing.clips }, folders: { ...folders, [id]: listing.folders }, away });
    readAt.set(id, steady());
    unverified.set(id, listing.unverifiedPaths);
    await syncLibrary(listing);
    await mirrorSource(id);
  } catch (error) {
    media.set({ away: { ...media.get().away, [id]: wordsOf(error) } });
  }
}

export async function loadPlaylists(id: number): Promise<void> {
  const answer = await attempt('The playlists could not be read', () =>
    slowly(() => request<MediaListingAnswer>(`${addressOf(id)}/media?source=ddr_playlist&force=1`), id),
  );
  if (answer) media.set({ playlists: { ...media.get().playlists, [id]: answer.clips } });
}

/** Sources give no more files and folders than this at once. */
const MOST = { files: 10_000, folders: 1200, sharedFiles: 1200 };
const mirrored = new Map<number, string>();
/** Files of which nobody knows whether they are still there. */
const unverified = new Map<number, string[]>();

/** Tells the catalog what a source has, once the library knows it, when that is something new. */
export async function mirrorSource(id: number): Promise<void> {
  const source = connections.get().list.find((each) => each.id === id);
  const { files, folders, lengths } = media.get();
  const clips = files[id];
  if (!source || !clips) return;
  const { known } = library.get();
  // The pool's own files are entries already.
  const isPool = isOwnPool(source);
  const shown = isPool ? [] : clips.filter((clip) => known[fileKey(clip)]?.source !== 'hidden');
  const most = source.sourceType === 'media_server' ? MOST.sharedFiles : MOST.files;
  const completeScan = clips.length < most;
  const snapshot: SharedSourceSnapshot = {
    connectionId: id,
    items: shown.map((clip) => snapshotItem(source, clip, known, lengthIn({ lengths }, clip))),
    folders: isPool ? [] : [...(folders[id] ?? [])],
    completeScan,
    completeFolderScan: completeScan && (folders[id]?.length ?? 0) < MOST.folders,
    unverifiedPaths: (unverified.get(id) ?? []).map((path) => nameInCatalog(source, path)),
  };
  // Lengths that were found out meanwhile go along, but are no reason to send thousands of files again.
  const content = source.url + JSON.stringify(snapshot, (name, value) => (name === 'duration' ? undefined : value));
  if (mirrored.get(id) === content) return;
  mirrored.set(id, content);
  await sendSnapshot(snapshot).then(readCatalog, () => mirrored.delete(id)); // the next listing tells it again
}

const lengthKey = (file: MediaClip) => `${fileKey(file)}:${file.size}`;

/** Seconds of a file, as far as they are known. */
export const lengthIn = ({ lengths }: Pick<Media, 'lengths'>, file: MediaClip) =>
  file.duration ?? lengths[lengthKey(file)];

/** Each has the server read in a file. */
const roads = [inOrder(), inOrder()];
let asked = 0;

/** Finds out how long a file is, if somebody still waits for it when its turn comes. */
export function measure(file: MediaClip, isWanted = () => true): Promise<number> {
  return new Promise((resolve) => {
    const road = roads[asked++ % roads.length]!;
    road(async () => resolve(lengthIn(media.get(), file) ?? (isWanted() ? await readLength(file) : 0)));
  });
}

async function readLength(file: MediaClip): Promise<number> {
  const { connectionId, path } = file;
  const answer = await slowly(
    () => request<MediaDurationAnswer>(`${addressOf(connectionId)}/duration`, { body: { path } }),
    connectionId,
  ).catch(() => null); // it is asked for again when the file is next seen
  if (answer) media.set({ lengths: { ...media.get().lengths, [lengthKey(file)]: answer.duration ?? 0 } });
  return answer?.duration ?? 0;
}
