import type { CatalogScanAnswer, CatalogScanState, MediaCatalogStatsAnswer } from '../../../shared/mediaCatalog.ts';
import type { MediaServerAnswer, MediaServerStatus } from '../../../shared/mediaServer.ts';
import { get, post } from '../api.ts';
import { attempt } from '../notices.ts';
import { sleep } from '../sleep.ts';
import { createStore } from '../store.ts';
import { readAgain } from './catalog.ts';
import type { Connection } from './connections.ts';

interface Pool {
  /** The folder that this desktop shares with others; null before anybody has asked, and for strangers. */
  status: MediaServerStatus | null;
  /** How its files were last looked through. */
  scan: CatalogScanState | null;
}

export const pool = createStore<Pool>({ status: null, scan: null });

const ROOT = '/api/media-server';
const keep = ({ success: _, ...status }: MediaServerAnswer) => {
  pool.set({ status });
  return status;
};

/** Whoever asks gets to hear of changes to the catalog. */
export const readPool = () => get<MediaServerAnswer>(`${ROOT}/status`).then(keep);

const change = (what: string, path: string, body = {}) =>
  attempt(what, () => post<MediaServerAnswer>(`${ROOT}/${path}`, body).then(keep));

/** Whether a source is the pool of this very desktop. */
export const isOwnPool = ({ sourceType, url }: Connection) =>
  sourceType === 'local_folder' && url === pool.get().status?.poolPath;

export async function sharePool(on: boolean): Promise<void> {
  await change(on ? 'The pool is not shared' : 'The pool is still shared', on ? 'start' : 'stop');
  if (on) await scanPool();
}

export async function movePool(poolPath: string): Promise<MediaServerStatus | undefined> {
  const moved = await change('The pool’s folder was not changed', 'pool-path', { poolPath });
  await scanPool();
  return moved;
}

export const drawNewKey = () => change('The key is still the old one', 'rotate-token');

const LOOK_MS = 500;
/** By folder: the pool may move while somebody looks. */
const scans = new Map<string, Promise<void>>();

/** Files that people put into the pool's folder by themselves are found by looking. */
export function scanPool(): Promise<void> {
  const { poolExists, poolPath = '' } = pool.get().status ?? {};
  if (!poolExists) return Promise.resolve();
  const running = scans.get(poolPath) ?? lookThrough().finally(() => scans.delete(poolPath));
  scans.set(poolPath, running);
  return running;
}

async function lookThrough(): Promise<void> {
  const answer = await attempt('The pool was not looked through', () =>
    post<CatalogScanAnswer>(`${ROOT}/catalog/sync`),
  );
  let scan = answer?.scan;
  while (scan) {
    pool.set({ scan });
    if (!scan.running) return readAgain();
    await sleep(LOOK_MS);
    scan = (await get<MediaCatalogStatsAnswer>(`${ROOT}/catalog/stats`).catch(() => null))?.scan;
  }
}
