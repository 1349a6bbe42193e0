/*
 * Carries out what the rest of the program wants from a record library, one connection per call.
 * Work on records borrows a session through `using`, which opens it by way of the shared routes,
 * hands it to a function of a neighbouring module and closes it afterwards. Streams get the routes
 * themselves, while tests and route locks are passed straight on to them. Tags, collection names
 * and ids, and uploads are checked before a session is opened, so a refused argument costs no
 * connection.
 */
import type { RecordCollection, RecordRoute, RecordRouteStatus } from '../../../shared/recordLibrary.ts';
import type { PackedPeaks } from '../media/previews/recordWaveform.ts';
import type { RecordSearchResult } from './assets.ts';
import {
  addToCollection,
  collectionId,
  collectionName,
  createCollection,
  hideMedia,
  listCollections,
  mediaDetails,
  type RecordMediaDetails,
  tagChange,
  updateTags,
} from './editing.ts';
import { listAssets, type RecordListing } from './listing.ts';
import { fetchPoster, fetchWaveform, type RecordPoster } from './previews.ts';
import { RecordRoutes } from './RecordRoutes.ts';
import { type RecordSessionHandle, SessionPool } from './SessionPool.ts';
import type { RecordConnection } from './settings.ts';
import { openStream, type RecordStream, type StreamWish } from './streams.ts';
import { checkUpload, type NewFile, type UploadWish, uploadFile } from './uploads.ts';

/** Media servers of another vendor, each at one address or two. What none of them could do is refused before one is asked. */
export class RecordMediaLibraryService {
  /**
   * Shared by all calls of this service: the chosen addresses, their locks and the session pool
   * live behind it, and a second instance would know nothing of them.
   */
  private readonly routes: RecordRoutes;

  constructor({ sessionIdleMs }: { sessionIdleMs?: number } = {}) {
    this.routes = new RecordRoutes(new SessionPool(sessionIdleMs));
  }

  test = (connection: RecordConnection): Promise<RecordSearchResult> => this.routes.test(connection);

  routeStatus = (connection: RecordConnection): RecordRouteStatus => this.routes.routeStatus(connection);

  setRouteLock = (
    connection: RecordConnection,
    locked: boolean,
    persist: (route: RecordRoute | null) => void,
  ): RecordRouteStatus => this.routes.setRouteLock(connection, locked, persist);

  list(connection: RecordConnection, options?: { verifyFiles?: boolean }): Promise<RecordListing> {
    return this.using(connection, (session) => listAssets(session, options));
  }

  /**
   * Doesn't go through `using`, which would close the session as soon as the promise settles,
   * while the caller is still reading the stream.
   */
  stream(connection: RecordConnection, mediaPath: string, wish?: StreamWish): Promise<RecordStream> {
    return openStream(this.routes, connection, mediaPath, wish);
  }

  fetchPoster(connection: RecordConnection, mediaPath: string): Promise<RecordPoster> {
    return this.using(connection, (session) => fetchPoster(session, mediaPath));
  }

  fetchWaveform(connection: RecordConnection, mediaPath: string): Promise<PackedPeaks> {
    return this.using(connection, (session) => fetchWaveform(session, mediaPath));
  }

  mediaDetails(connection: RecordConnection, mediaPath: string): Promise<RecordMediaDetails> {
    return this.using(connection, (session) => mediaDetails(session, mediaPath));
  }

  /** `expectedTags` are the ones that the user saw before his change. */
  async updateTags(
    connection: RecordConnection,
    mediaPath: string,
    tags: unknown,
    expectedTags: unknown,
  ): Promise<void> {
    // Worked out before `using`, so that a throw here opens nothing; since the method is async,
    // the caller sees it as a rejection.
    const change = tagChange(tags, expectedTags);
    await this.using(connection, (session) => updateTags(session, mediaPath, change));
  }

  collections(connection: RecordConnection): Promise<RecordCollection[]> {
    return this.using(connection, listCollections);
  }

  async createCollection(connection: RecordConnection, wanted: string): Promise<{ id: string; name: string }> {
    const name = collectionName(wanted);
    return this.using(connection, (session) => createCollection(session, name));
  }

  async addToCollection(connection: RecordConnection, mediaPath: string, wanted: unknown): Promise<void> {
    const collection = collectionId(wanted);
    await this.using(connection, (session) => addToCollection(session, mediaPath, collection));
  }

  /** Hides it; its file stays on the server. */
  deleteMedia(connection: RecordConnection, mediaPath: string, allowReferences = false): Promise<void> {
    return this.using(connection, (session) => hideMedia(session, mediaPath, allowReferences));
  }

  async upload(connection: RecordConnection, file: NewFile, wish?: UploadWish) {
    // Has to stay ahead of `using`: a file that fails the check must not open a session first.
    checkUpload(file, wish);
    return this.using(connection, (session) => uploadFile(session, file, wish));
  }

  private async using<Result>(
    connection: RecordConnection,
    work: (session: RecordSessionHandle) => Promise<Result>,
  ): Promise<Result> {
    // Stands outside the `try`: when opening fails there is no session to close.
    const session = await this.routes.open(connection);
    try {
      // The `await` matters: returning the bare promise would run `finally` at once and close the
      // session under the work.
      return await work(session);
    } finally {
      session.close();
    }
  }
}
