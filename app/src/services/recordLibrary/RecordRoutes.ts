/*
 * Decides how a session to a library is opened. A connection with one address goes straight to the
 * session pool; one with a second address gets a `LibraryRoutes`, remembered between calls because
 * it holds the choice, the lock and the count of open handles. Settings are parsed anew on every
 * call, and the remembered routes are used only while the parts that identify the library are
 * unchanged.
 */
import type { RecordRoute, RecordRouteStatus } from '../../../shared/recordLibrary.ts';
import { type RecordSearchResult, search } from './assets.ts';
import { LibraryRoutes } from './LibraryRoutes.ts';
import type { RecordSessionHandle, SessionPool } from './SessionPool.ts';
import { parseSettings, type RecordConnection, type RecordLibrarySettings } from './settings.ts';

/** The way to each library: the one address that it has, or the better one of two. */
export class RecordRoutes {
  /**
   * By user and connection id, such as `3:12`. A changed identity replaces the entry under the
   * same key.
   */
  private readonly known = new Map<string, { identity: string; routes: LibraryRoutes }>();

  constructor(private readonly sessions: SessionPool) {}

  /** Nothing is remembered of a library whose settings have changed. */
  private of(connection: RecordConnection, settings: RecordLibrarySettings): LibraryRoutes {
    const key = `${connection.user_id}:${connection.id}`;
    const { fingerprint, vpnUrl, vpnFingerprint, username, password } = settings;
    // The locked route is not part of this, so locking doesn't discard the object that holds the
    // lock. A new password or fingerprint does, and its successor must verify the addresses again.
    const identity = JSON.stringify([connection.url, fingerprint, vpnUrl, vpnFingerprint, username, password]);
    const known = this.known.get(key);
    if (known?.identity === identity) return known.routes;
    const routes = new LibraryRoutes(this.sessions, connection, settings);
    this.known.set(key, { identity, routes });
    return routes;
  }

  async open(
    connection: RecordConnection,
    wish: { force?: boolean; onAir?: boolean } = {},
  ): Promise<RecordSessionHandle> {
    const settings = parseSettings(connection);
    return settings.vpnUrl ? this.of(connection, settings).open(wish) : this.sessions.open(connection);
  }

  async test(connection: RecordConnection): Promise<RecordSearchResult> {
    const settings = parseSettings(connection);
    const verified = settings.vpnUrl ? this.of(connection, settings).verifyLocked() : undefined;
    // With a locked route only that address is tested. Otherwise `force` below asks for a new
    // check even if the last one is under 15 seconds old, though an address in use is kept.
    if (verified) return verified;
    const session = await this.open(connection, { force: true });
    try {
      return await search(session, 1);
    } finally {
      session.close();
    }
  }

  routeStatus(connection: RecordConnection): RecordRouteStatus {
    const settings = parseSettings(connection);
    const { vpnUrl } = settings;
    return vpnUrl ? { vpnUrl, ...this.of(connection, settings).status } : { vpnUrl: '', active: null, locked: false };
  }

  setRouteLock(
    connection: RecordConnection,
    locked: boolean,
    persist: (route: RecordRoute | null) => void,
  ): RecordRouteStatus {
    this.of(connection, parseSettings(connection)).lock(locked, persist);
    return this.routeStatus(connection);
  }

  /** That address has failed somebody. */
  invalidateRouteCheck(connection: RecordConnection, address: URL): void {
    const settings = parseSettings(connection);
    // With a single address there is no choice to take back.
    if (settings.vpnUrl) this.of(connection, settings).failedAt(address);
  }
}
