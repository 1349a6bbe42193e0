import type { RecordBounds } from '../../../shared/recordLibrary.ts';
import { readMediaSource, requestFile } from './assets.ts';
import { webdavPath } from './mediaPaths.ts';
import type { RecordRoutes } from './RecordRoutes.ts';
import type { LibraryResponse } from './requests.ts';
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

/** Opens a file. It is read to its end, whatever happens to the session that opened it. */
export async function openStream(
  routes: RecordRoutes,
  connection: RecordConnection,
  mediaPath: string,
  { method = 'GET', range, onAir = method === 'GET' }: StreamWish = {},
): Promise<RecordStream> {
  const path = webdavPath(mediaPath);
  const session = await routes.open(connection, { onAir });
  try {
    const recordBounds = await readMediaSource(session, mediaPath);
    const wanted = { method, ...(range && { headers: { Range: range } }) };
    const response = await requestFile(session, path, wanted, session.files).catch((error) => {
      routes.invalidateRouteCheck(connection, session.settings.url);
      throw error;
    });
    if (method === 'HEAD') await response.body.dump();
    if (response.body.closed) session.close();
    else response.body.once('close', session.close);
    return { ...response, recordBounds };
  } catch (error) {
    session.close();
    throw error;
  }
}
