import type { ExportJobState, ExportRequest, ExportResult } from '../../shared/exports.ts';
import { ApiError, get, post, request, wordsOf } from '../shared/api.ts';
import { readKept, writeKept } from '../shared/kept.ts';
import { sleep } from '../shared/sleep.ts';
import { slowly } from '../shared/slowly.ts';
import { createStore } from '../shared/store.ts';

/** A film that was asked for in this window, or is still being made for an earlier one. */
export interface FilmExport {
  id: string;
  /** Of the file; another one may have had it already. */
  filename: string;
  template: string;
  status: 'waiting' | 'running' | 'complete' | 'cancelled' | 'failed';
  percent: number;
  /** The server tells how far it is, and can be told to stop. */
  isFollowed: boolean;
  /** The operator wants none of it any more. */
  isUnwanted: boolean;
  startedAt: number | null;
  endedAt: number | null;
  outputFile?: string | undefined;
  error?: string | undefined;
  /** It was downloaded, by who has no folder of films. */
  isFetched?: boolean;
}

type Ending = Pick<FilmExport, 'status' | 'outputFile' | 'error'> & { filename?: string | undefined };

export const films = createStore<{ list: readonly FilmExport[] }>({ list: [] });

/** What is sent for the films that still wait. */
const requests = new Map<string, ExportRequest>();

/** Where the film under way is kept for the next window. */
const UNDER_WAY = 'torva-export';
const ASK_MS = 500;
/** The answer comes with the film, however long that takes. */
const DAY_MS = 24 * 60 * 60_000;

export const waiting = () => films.get().list.filter(({ status }) => status === 'waiting');
/** Only this window leads to them. */
export const unfetched = () => films.get().list.filter((film) => film.status === 'complete' && !film.isFetched);
export const fetched = (id: string) => change(id, { isFetched: true });
const find = (id: string) => films.get().list.find((film) => film.id === id)!;

function change(id: string, news: Partial<FilmExport>): void {
  films.set({ list: films.get().list.map((film) => (film.id === id ? { ...film, ...news } : film)) });
}

export function addExport(asked: ExportRequest, filename: string): void {
  const id = Date.now().toString(36) + Math.random().toString(36).slice(2);
  requests.set(id, { ...asked, jobId: id });
  const begin = { percent: 0, isFollowed: false, isUnwanted: false, startedAt: null, endedAt: null };
  const film: FilmExport = { id, filename, template: asked.template, status: 'waiting', ...begin };
  films.set({ list: [...films.get().list, film] });
  void sendWaiting();
}

export async function cancelExport(id: string): Promise<void> {
  if (find(id).status === 'waiting') {
    end(id, { status: 'cancelled' });
    return;
  }
  change(id, { isUnwanted: true });
  keep(id);
  // When the server is away, the operator may want to press again.
  await post(`/api/record-cancel/${id}`).catch(() => change(id, { isUnwanted: false }));
}

/** Goes on with a film that was under way when the last window closed. */
export function resumeExport(): void {
  const film = underWay();
  if (!film) return;
  films.set({ list: [{ ...film, isFollowed: false }] });
  sending = follow(film.id, () => true).then((ending) => {
    end(film.id, ending);
    // Nobody saw when it ended, if it had before this window was there.
    if (!find(film.id).isFollowed) change(film.id, { endedAt: null });
  });
}

let sending: Promise<unknown> = Promise.resolve();

/** One at a time: each takes a connection to the server until its film is there. */
function sendWaiting(): Promise<unknown> {
  sending = sending.then(() =>
    slowly(async () => {
      const [next] = waiting();
      if (next) end(next.id, await make(next.id));
    }),
  );
  return sending;
}

async function make(id: string): Promise<Ending> {
  change(id, { status: 'running', startedAt: Date.now() });
  keep(id);
  let isHeard = true;
  const answer = request<ExportResult>('/api/record', { body: requests.get(id), timeout: DAY_MS }).then(
    ({ filename, outputFile }): Ending => ({ status: 'complete', filename, outputFile }),
    (error): Ending | Promise<Ending> => {
      if (error instanceof ApiError && error.status) {
        return { status: error.status === 499 ? 'cancelled' : 'failed', error: wordsOf(error) };
      }
      isHeard = false; // the film goes on without this connection
      return new Promise(() => {});
    },
  );
  return Promise.race([answer, follow(id, () => !isHeard)]);
}

/** Asks how far it is until it has ended. A server that doesn't know it has not got it yet, or was started anew. */
async function follow(id: string, isAlone: () => boolean): Promise<Ending> {
  while (find(id).status === 'running') {
    try {
      const { status, percent, filename, outputFile, error } = await get<ExportJobState>(`/api/record-progress/${id}`);
      if (status === 'complete' || status === 'cancelled' || status === 'failed')
        return { status, filename, outputFile, error };
      change(id, { percent, isFollowed: true });
    } catch (error) {
      const isUnknown = error instanceof ApiError && error.status === 404;
      if (isUnknown && isAlone())
        return { status: 'failed', error: 'It was interrupted: the system does not know of it any more' };
    }
    await sleep(ASK_MS);
  }
  return find(id) as Ending;
}

function end(id: string, { filename = find(id).filename, ...ending }: Ending): void {
  if (underWay()?.id === id) localStorage.removeItem(UNDER_WAY);
  change(id, { ...ending, filename, endedAt: Date.now() });
  requests.delete(id);
}

const underWay = () => readKept<FilmExport>(UNDER_WAY);
const keep = (id: string) => writeKept(UNDER_WAY, find(id));
