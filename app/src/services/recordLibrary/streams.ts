import { setTimeout } from 'node:timers/promises';
import type { RecordBounds } from '../../../shared/recordLibrary.ts';
import { readMediaSource, requestFile } from './assets.ts';
import { connectionError } from './failures.ts';
import { webdavPath } from './mediaPaths.ts';
import type { RecordRoutes } from './RecordRoutes.ts';
import type { LibraryResponse } from './requests.ts';
import type { RecordSessionHandle } from './SessionPool.ts';
import type { RecordConnection } from './settings.ts';

export interface StreamWish {
  method?: 'GET' | 'HEAD';
  /** As an HTTP header has it. */
  range?: string | undefined;
  /** Looks for no better address than the one that works; HEAD alone does, while nobody waits to see the clip. */
  onAir?: boolean;
}

/** What the library answers for a file, whatever its status is. */
export type RecordStream = LibraryResponse & { recordBounds: RecordBounds };

/** Whoever waits longer than this for a clip asks whether the library is still there. */
const DOUBT_MS = 500;

/**
 * Opens a file. It is read to its end, whatever happens to the session that opened it. Where that one fails meanwhile, a
 * new one is tried, at the other address if there is one.
 */
export async function openStream(
  routes: RecordRoutes,
  connection: RecordConnection,
  mediaPath: string,
  { method = 'GET', range, onAir = method === 'GET' }: StreamWish = {},
): Promise<RecordStream> {
  const wanted = { method, ...(range && { headers: { Range: range } }) };
  const path = webdavPath(mediaPath);
  const openThrough = async (session: RecordSessionHandle, doubting: boolean) => {
    const fail = (error: unknown) => {
      routes.invalidateRouteCheck(connection, session.settings.url);
      throw error;
    };
    const open = async () => {
      const recordBounds = await readMediaSource(session, mediaPath);
      return { ...(await requestFile(session, path, wanted, session.files).catch(fail)), recordBounds };
    };
    const response = await (doubting ? unlessSilent(session, open(), fail) : open());
    if (method === 'HEAD') await response.body.dump();
    return response;
  };

  const session = await routes.open(connection, { onAir });
  return closingWith(session, openThrough(session, true)).catch(async () => {
    const next = await routes.open(connection, { onAir });
    return closingWith(next, openThrough(next, false));
  });
}

/** The session is needed until the file has been read. */
async function closingWith(session: RecordSessionHandle, opening: Promise<RecordStream>): Promise<RecordStream> {
  try {
    const stream = await opening;
    if (stream.body.closed) session.close();
    else stream.body.once('close', session.close);
    return stream;
  } catch (error) {
    session.close();
    throw error;
  }
}

/** A library that is there may take its time; when the line to it has gone without a word, waiting is in vain. */
async function unlessSilent(
  session: RecordSessionHandle,
  opening: Promise<RecordStream>,
  fail: (error: unknown) => never,
): Promise<RecordStream> {
  const opened = new AbortController();
  const silence = async (): Promise<never> => {
    do await setTimeout(DOUBT_MS, undefined, { signal: opened.signal });
    while (await session.isThere());
    opening.then(({ body }) => body.destroy()).catch(() => {});
    return fail(connectionError('Record library does not answer'));
  };
  try {
    return await Promise.race([opening, silence()]);
  } finally {
    opened.abort();
  }
}
