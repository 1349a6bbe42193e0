import type { MediaClip, MediaListingAnswer } from '../../../shared/media.ts';
import { request, wordsOf } from '../api.ts';
import { attempt } from '../notices.ts';
import { slowly } from '../slowly.ts';
import { steady } from '../steady.ts';
import { createStore } from '../store.ts';
import { readAgain } from './catalog.ts';
import { learnKeys } from './catalogSources.ts';
import { addressOf, type Connection, connections, readConnections } from './connections.ts';
import { asChecked, checkFiles } from './fileChecks.ts';
import { isAsset } from './files.ts';
import { openLibrary, syncLibrary, type ToldListing } from './library.ts';
import { mirror } from './mirror.ts';
import { readPool, scanPool } from './pool.ts';

interface Media {
  /** What each source that has answered told last. */
  told: Readonly<Record<number, ToldListing>>;
  /** Why one doesn't. */
  away: Readonly<Record<number, string>>;
  /** What a TriCaster has in its players, once somebody has asked. */
  playlists: Readonly<Record<number, readonly MediaClip[]>>;
}

export const media = createStore<Media>({ told: {}, away: {}, playlists: {} });

/** A folder with thousands of files, on a share that sleeps. */
const LISTING_MS = 120_000;

export const hasFiles = ({ sourceType }: Connection) => sourceType !== 'blackmagic_atem';

/**
 * Files come and go without anybody telling, but reading thousands of them is work for their source: it rests so many
 * times as long as that took, and for a minute at most.
 */
const REST = 20;
export const FRESH_MS = 60_000;
/** Sources that have changed since somebody began to read them, or may have. */
const outdated = new Set<number>();

let opening: Promise<void> | undefined;

/** What the catalog knows is there at once. Then each source tells what it has, and one that hangs keeps only its own. */
export async function loadMedia(): Promise<void> {
  await readConnections().catch(() => {}); // strangers have none
  const sources = connections.get().list.filter(hasFiles);
  if (!sources.length) return;
  void openLibrary();
  await learnKeys(sources);
  readAgain();
  opening ??= openPool();
  await opening;
  const isFresh = ({ id }: Connection) =>
    !outdated.has(id) && steady() < (media.get().told[id]?.freshUntil ?? Number.NEGATIVE_INFINITY);
  await Promise.all(sources.filter((source) => !isFresh(source)).map(({ id }) => loadSource(id)));
}

/** Something changed while nobody looked, or while nobody could be told: whoever looks next has it read anew. */
export function outdate(ids: readonly number[]): void {
  opening = undefined;
  for (const id of ids) outdated.add(id);
}

/** A connection leads somewhere else now, or nowhere: nothing of what it told is true any more. */
export function forgetListing(id: number): void {
  const { [id]: _, ...told } = media.get().told;
  media.set({ told });
  outdate([id]);
}

/** Once for each load of the page, as long as it hears of changes. */
async function openPool(): Promise<void> {
  await readPool().catch(() => {}); // strangers have none
  void scanPool();
}

const loading = new Map<number, Promise<void>>();
const due = new Map<number, Promise<void>>();

/** What changes while a source is read is read once more, all together. */
function loadSource(id: number): Promise<void> {
  const running = loading.get(id);
  if (running && !outdated.has(id)) return running;
  const next = due.get(id) ?? loadOnceMore(id);
  due.set(id, next);
  return next;
}

async function loadOnceMore(id: number): Promise<void> {
  await loading.get(id);
  due.delete(id);
  const reading = readFiles(id).finally(() => loading.delete(id));
  loading.set(id, reading);
  await reading;
}

/** Of a source that somebody has looked at, or just looks at for the first time. */
export async function reloadSource(id: number): Promise<void> {
  outdated.add(id);
  const { told, away } = media.get();
  if (told[id] || away[id] || loading.has(id)) await loadSource(id);
}

async function readFiles(id: number): Promise<void> {
  outdated.delete(id);
  try {
    const path = `${addressOf(id)}/media?source=filebrowser`;
    let begunAt = 0;
    const listing = await slowly(() => {
      begunAt = steady();
      return request<MediaListingAnswer>(path, { timeout: LISTING_MS });
    });
    const now = steady();
    await take(id, asChecked(listing), now + Math.min(FRESH_MS, REST * (now - begunAt)));
    if (isAsset(listing.connection)) void lookForFiles(id, listing);
  } catch (error) {
    outdated.add(id);
    media.set({ away: { ...media.get().away, [id]: wordsOf(error) } });
  }
}

/** What was listed meanwhile stays. */
async function lookForFiles(id: number, listing: MediaListingAnswer): Promise<void> {
  const isChecked = await checkFiles(listing);
  const latest = media.get().told[id];
  if (isChecked && latest) await take(id, asChecked(latest.listing), latest.freshUntil);
}

async function take(id: number, listing: MediaListingAnswer, freshUntil: number): Promise<void> {
  const { [id]: _, ...away } = media.get().away;
  const { told } = media.get();
  const now: ToldListing = { sent: told[id]?.sent ?? {}, listing, freshUntil };
  media.set({ told: { ...told, [id]: now }, away });
  await syncLibrary(now);
  await mirrorSource(id);
}

/** What people have hidden since is not shown in the catalog either. */
export async function mirrorSource(id: number): Promise<void> {
  const source = connections.get().list.find((each) => each.id === id);
  const now = media.get().told[id];
  if (source && now) await mirror(source, now);
}

export async function loadPlaylists(id: number): Promise<void> {
  const answer = await attempt('The playlists could not be read', () =>
    slowly(() => request<MediaListingAnswer>(`${addressOf(id)}/media?source=ddr_playlist&force=1`), id),
  );
  if (answer) media.set({ playlists: { ...media.get().playlists, [id]: answer.clips } });
}
