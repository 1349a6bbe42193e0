/*
 * Lets a page fetch media to the local drive and ask how far that has come. Each request is first
 * turned into an owned connection and a supported path, or refused, and only then handed to the
 * copies service, which holds the state between requests. One file is followed by its connection
 * and path, a rundown by a key made from the account. Work that goes on after the answer is told
 * with a 202.
 */
import { createHash } from 'node:crypto';
import type { Request, Response } from 'express';
import { inferMediaType } from '../../services/media/mediaPaths.ts';
import { mediaSourceOf } from '../../services/media/sources/index.ts';
import type { TricasterConnection } from '../../services/switchers/TricasterConnectionService.ts';
import { messageOf, refusal, toldOf } from '../../utils/errors.ts';
import { asText, recordOf } from '../../utils/looseValues.ts';
import { bodyOf, type Handler, plainly, telling } from '../answers.ts';
import type { TricasterConnectionController } from './TricasterConnectionController.ts';

const MOST_FILES = 1000;
/**
 * Longer names are cut, not refused.
 */
const LONGEST_NAME = 256;

/** Local copies of media: their room, fetching one file or a whole rundown, and how far it has come. */
export function copyRoutes(sources: TricasterConnectionController) {
  const { copies } = sources;

  function wantedIn(request: Request) {
    const connection = sources.getOwnedConnection(request);
    // Called only for its refusal of sources that can't be copied from; the result isn't needed.
    mediaSourceOf(connection, 'This source does not support media caching');
    // A path in the body wins over one in the address, which serves requests that have no body.
    const mediaPath = supportedPath(bodyOf(request).path ?? request.query.path);
    if (!mediaPath) throw refusal('Supported media path required');
    return [connection, mediaPath] as const;
  }

  function itemsIn(request: Request, items: unknown[]) {
    // A rundown of 1000 files from one source looks its connection up once. The key is the id as
    // it was sent, so 5 and "5" are looked up separately.
    const known = new Map<unknown, TricasterConnection>();
    return items.map((item) => {
      const { connectionId, path, name } = recordOf(item);
      const connection = known.get(connectionId) ?? sources.getOwnedConnection(request, connectionId);
      known.set(connectionId, connection);
      mediaSourceOf(connection, 'This source cannot be synced to the local drive');
      const mediaPath = supportedPath(path);
      if (!mediaPath) throw refusal('A supported media path is required for every file');
      return { connection, mediaPath, name: asText(name).slice(0, LONGEST_NAME) };
    });
  }

  /** Nobody waits for the file, only for a word that it will come. */
  async function fetchInBackground(request: Request, response: Response): Promise<void> {
    const wanted = wantedIn(request);
    const reload = bodyOf(request).reload === true;
    const status = await copies.preloadStatus(...wanted);
    // A copy that was stopped isn't started again by a plain preload, only by one with reload.
    // This answer is a 200, as nothing was begun.
    if (!reload && status.state === 'stopped') return void response.json({ success: true, ...status });
    // A finished copy is answered with the status read above. Otherwise the status is read again
    // after prepare was called, so that it can show the work just begun.
    const isHere = !reload && status.state === 'complete';
    // Not awaited, so the answer doesn't wait for the file. Without the catch a failed download
    // would become an unhandled rejection.
    copies.prepare(...wanted, { reload }).catch((error) => {
      console.warn('[RecordMediaCache] Background preload failed:', messageOf(error));
    });
    response.status(202).json({ success: true, ...(isHere ? status : await copies.preloadStatus(...wanted)) });
  }

  return {
    recordCacheSettings: copying('Settings', 500, async (request, response) => {
      const { limitGiB, vpnMode } = bodyOf(request);
      const settings = request.method === 'PUT' ? copies.setLimit(limitGiB, vpnMode) : copies.settings();
      // The settings are awaited before usage is asked, so after a PUT the usage is that under the
      // new limit.
      response.json({ success: true, ...(await settings), ...(await copies.usage()) });
    }),

    syncPlaylist: copying('Playlist sync request', 500, (request, response) => {
      const { items } = bodyOf(request);
      if (!Array.isArray(items) || items.length < 1 || items.length > MOST_FILES) {
        throw refusal(`Select between 1 and ${MOST_FILES} playlist media files`);
      }
      // All items are checked before syncPlaylist is called, so one bad entry refuses the whole
      // rundown and nothing is fetched.
      const job = copies.syncPlaylist(ownerOf(request), itemsIn(request, items));
      response.status(202).json({ success: true, ...job });
    }),

    playlistSyncStatus: copying('Playlist sync request', 500, (request, response) => {
      response.json({ success: true, ...(copies.syncJob(ownerOf(request)) ?? { state: 'idle' }) });
    }),

    recordMediaStatus: copying('Preloading', 502, async (request, response) => {
      response.json({ success: true, ...(await copies.preloadStatus(...wantedIn(request))) });
    }),

    prepareRecordMedia: copying('Preloading', 502, async (request, response) => {
      const { action, background } = bodyOf(request);
      // An action goes before background: a body with both only controls the copy. With neither,
      // the answer waits until the file has been prepared.
      if (action !== undefined) {
        const status = await copies.control(...wantedIn(request), action);
        response.status(202).json({ success: true, ...status });
      } else if (background === true) await fetchInBackground(request, response);
      else {
        await copies.prepare(...wantedIn(request));
        response.json({ success: true });
      }
    }),

    localMediaCacheStatus: copying('Local availability check', 500, async (request, response) => {
      const connection = sources.getOwnedConnection(request);
      const mediaPath = supportedPath(request.query.path);
      if (!mediaPath) throw refusal('Supported media path required');
      const { vpnMode } = await copies.settings();
      // Without vpnMode the answer is false even when a copy exists, because nobody looks for one.
      const copy = vpnMode ? await copies.acquireLocal(connection, mediaPath) : null;
      // Acquiring was only a way to ask, so the copy is given back at once and isn't held in use.
      copy?.release();
      response.json({ success: true, available: copy !== null });
    }),
  };
}

function supportedPath(path: unknown): string | null {
  // 'media' is what comes back for a name of no known kind, so notes.txt ends as null and its
  // callers refuse it.
  const named = asText(path).trim();
  return inferMediaType(named) === 'media' ? null : named;
}

/** Rundowns are fetched for an account. */
const ownerOf = ({ user }: Request): string =>
  createHash('sha256')
    .update(JSON.stringify([user!.id, null]))
    .digest('hex');

/** Answers failures with their own words; those that nobody foresaw with the given status. */
const copying = (what: string, otherwise: number, handle: Handler) =>
  telling(
    {
      tell: (error) => plainly(error, toldOf(error), otherwise),
      log: (error) => console.warn(`[RecordMediaCache] ${what} failed:`, messageOf(error)),
    },
    handle,
  );
