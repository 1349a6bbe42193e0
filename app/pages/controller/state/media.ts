import type { MediaClip, MediaDurationAnswer, MediaListingAnswer } from '../../../shared/media.ts';
import { request, wordsOf } from '../../shared/api.ts';
import { inOrder } from '../../shared/inOrder.ts';
import { slowly } from '../../shared/slowly.ts';
import { createStore } from '../../shared/store.ts';
import { fileKey } from '../model/clip.ts';
import { addressOf, type Connection, connections, readConnections } from './connections.ts';
import { readLibrary, syncLibrary } from './library.ts';

interface Media {
  /** What lies in each source that has answered. */
  files: Readonly<Record<number, readonly MediaClip[]>>;
  /** The folders below each, also empty ones. */
  folders: Readonly<Record<number, readonly string[]>>;
  /** Why one doesn't. */
  away: Readonly<Record<number, string>>;
  /** Seconds by `lengthKey`; 0 when the file tells none. */
  lengths: Readonly<Record<string, number>>;
}

export const media = createStore<Media>({ files: {}, folders: {}, away: {}, lengths: {} });

/** A folder with thousands of files, on a share that sleeps. */
const LISTING_MS = 120_000;

export const hasFiles = ({ sourceType }: Connection) => sourceType !== 'blackmagic_atem';

/** Every source by itself: one that hangs keeps only its own files back. */
export async function loadMedia(): Promise<void> {
  await readConnections().catch(() => {}); // strangers have none
  const sources = connections.get().list.filter(hasFiles);
  if (sources.length) void readLibrary();
  await Promise.all(sources.map(({ id }) => loadSource(id)));
}

const loading = new Map<number, Promise<void>>();

function loadSource(id: number): Promise<void> {
  const running = loading.get(id) ?? readFiles(id).finally(() => loading.delete(id));
  loading.set(id, running);
  return running;
}

const changed = new Set<number>();

/** Of a source that somebody has looked at. What changes while it is read is read once more, all together. */
export async function reloadSource(id: number): Promise<void> {
  if (!media.get().files[id] || changed.has(id)) return;
  changed.add(id);
  await loading.get(id);
  changed.delete(id);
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
    void syncLibrary(listing);
  } catch (error) {
    media.set({ away: { ...media.get().away, [id]: wordsOf(error) } });
  }
}

const lengthKey = (file: MediaClip) => `${fileKey(file)}:${file.changedAt}`;

/** Seconds of a file, as far as they are known. */
export const lengthIn = ({ lengths }: Media, file: MediaClip) => file.duration ?? lengths[lengthKey(file)];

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
  const answer = await slowly(() =>
    request<MediaDurationAnswer>(`${addressOf(connectionId)}/duration`, { body: { path } }),
  ).catch(() => null); // it is asked for again when the file is next seen
  if (answer) media.set({ lengths: { ...media.get().lengths, [lengthKey(file)]: answer.duration ?? 0 } });
  return answer?.duration ?? 0;
}
