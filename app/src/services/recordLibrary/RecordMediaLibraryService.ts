import type { RecordRoute, RecordRouteStatus } from '../../../shared/recordLibrary.ts';
import type { RecordSearchResult } from './assets.ts';
import { listAssets, type RecordListing } from './listing.ts';
import { fetchPoster, fetchWaveform, type RecordPoster, type RecordWaveform } from './previews.ts';
import { RecordRoutes } from './RecordRoutes.ts';
import { type RecordSessionHandle, SessionPool } from './SessionPool.ts';
import type { RecordConnection } from './settings.ts';
import { openStream, type RecordStream, type StreamWish } from './streams.ts';

/** Media servers of another vendor, each at one address or two. */
export class RecordMediaLibraryService {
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

  /** Whether somebody reads one of its files, such as an output. */
  isRead = (connection: RecordConnection): boolean => this.routes.isRead(connection);

  list(connection: RecordConnection, options?: { verifyFiles?: boolean }): Promise<RecordListing> {
    return this.using(connection, (session) => listAssets(session, options));
  }

  stream(connection: RecordConnection, mediaPath: string, wish?: StreamWish): Promise<RecordStream> {
    return openStream(this.routes, connection, mediaPath, wish);
  }

  fetchPoster(connection: RecordConnection, mediaPath: string): Promise<RecordPoster> {
    return this.using(connection, (session) => fetchPoster(session, mediaPath));
  }

  fetchWaveform(connection: RecordConnection, mediaPath: string): Promise<RecordWaveform> {
    return this.using(connection, (session) => fetchWaveform(session, mediaPath));
  }

  private async using<Result>(
    connection: RecordConnection,
    work: (session: RecordSessionHandle) => Promise<Result>,
  ): Promise<Result> {
    const session = await this.routes.open(connection);
    try {
      return await work(session);
    } finally {
      session.close();
    }
  }
}
