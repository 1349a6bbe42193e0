import { createHash } from 'node:crypto';
import { setTimeout } from 'node:timers/promises';
import type { RecordRoute, RecordRouteStatus } from '../../../shared/recordLibrary.ts';
import { codeOf, messageOf, refusal, type ServiceError } from '../../utils/errors.ts';
import { checkFileSize, FILE_REFUSED, fileIn, type RecordSearchResult, search } from './assets.ts';
import { connectionError, NOT_APPROVED } from './failures.ts';
import { isFileId, mediaPathOf, webdavPath } from './mediaPaths.ts';
import type { RecordSessionHandle, SessionPool } from './SessionPool.ts';
import { parseSettings, type RecordConnection, type RecordLibrarySettings } from './settings.ts';

const ROUTES: RecordRoute[] = ['internal', 'vpn'];
const ROUTE_CHECK_INTERVAL_MS = 15_000;
const FILES_TO_TRY = 6;
/** Nobody on air waits longer for one address alone. */
const SLOW_MS = 1500;

/** What is known of the two addresses of one library. */
interface RecordRouteState {
  /** Tells that it belongs to the settings as they are now. */
  config: string;
  locked: RecordRoute | null;
  active: RecordRoute | null;
  /** Open handles. */
  users: number;
  /** When the active address last passed; long ago when it never did, or has failed since. */
  checkedAt: number;
  verified: boolean;
  /** Failed a moment ago: the other one is tried first. */
  failed: RecordRoute | null;
  pending: Promise<void> | undefined;
}

const NEVER = Number.NEGATIVE_INFINITY;

/** Chooses between the addresses of libraries that have two, and keeps the choice while somebody relies on it. */
export class RecordRoutes {
  private readonly states = new Map<string, RecordRouteState>();

  constructor(private readonly sessions: SessionPool) {}

  /** A session at the right address. `onAir`: for somebody who can't wait for a better one than the one that works. */
  async open(connection: RecordConnection, { force = false, onAir = false } = {}): Promise<RecordSessionHandle> {
    const settings = parseSettings(connection);
    if (!settings.vpnUrl) return this.sessions.open(connection);
    const state = this.routeState(connection, settings);
    if (!(onAir && state.verified)) await this.selectRoute(connection, settings, state, force);
    const route = state.active;
    try {
      const isUrgent = onAir && !state.locked;
      return await (isUrgent
        ? this.openSoon(connection, settings, state)
        : this.openActive(connection, settings, state));
    } catch (error) {
      this.invalidate(state, route);
      if (state.locked) throw error;
    }
    // the address went silent since it was checked: the other one takes over
    await this.selectRoute(connection, settings, state, false);
    return this.openActive(connection, settings, state);
  }

  /** Where the address in use takes long to let anybody in, the other one is tried as well: the quicker one serves. */
  private async openSoon(
    connection: RecordConnection,
    settings: RecordLibrarySettings,
    state: RecordRouteState,
  ): Promise<RecordSessionHandle> {
    // somebody else may have changed it before this one loses patience
    const other = state.active === 'internal' ? 'vpn' : 'internal';
    const opening = this.openActive(connection, settings, state);
    const opened = opening.then(
      () => true,
      () => true,
    );
    if (await Promise.race([opened, setTimeout(SLOW_MS, false, { ref: false })])) return opening;
    const second = this.openActive(connection, settings, state, other);
    const quicker = await Promise.any([opening, second]);
    for (const each of [opening, second]) each.then((one) => one !== quicker && one.close()).catch(() => {});
    const active = routeOf(settings, quicker.settings.url);
    if (active !== state.active) {
      Object.assign(state, { active, verified: true, checkedAt: performance.now(), failed: null });
    }
    return quicker;
  }

  private async openActive(
    connection: RecordConnection,
    settings: RecordLibrarySettings,
    state: RecordRouteState,
    route = state.active!,
  ): Promise<RecordSessionHandle> {
    state.users += 1;
    try {
      const endpoint = routeEndpoint(connection, settings, route);
      const session = await this.sessions.open(endpoint, { patient: state.locked !== null });
      let isClosed = false;
      const close = () => {
        if (!isClosed) state.users -= 1;
        isClosed = true;
        session.close();
      };
      return { ...session, close };
    } catch (error) {
      state.users -= 1;
      throw error;
    }
  }

  private routeState(connection: RecordConnection, settings: RecordLibrarySettings): RecordRouteState {
    const key = `${connection.user_id}:${connection.id}`;
    const { fingerprint, vpnUrl, vpnFingerprint, username, password, lockedRoute = null } = settings;
    const identity = JSON.stringify([connection.url, fingerprint, vpnUrl, vpnFingerprint, username, password]);
    const config = createHash('sha256').update(identity).digest('hex');
    const known = this.states.get(key);
    if (known?.config === config) return known;
    const state: RecordRouteState = {
      config,
      locked: lockedRoute,
      active: lockedRoute,
      users: 0,
      checkedAt: NEVER,
      verified: false,
      failed: null,
      pending: undefined,
    };
    this.states.set(key, state);
    return state;
  }

  private async selectRoute(
    connection: RecordConnection,
    settings: RecordLibrarySettings,
    state: RecordRouteState,
    force: boolean,
  ): Promise<void> {
    if (isKept(state)) return;
    const isFresh = state.active && performance.now() - state.checkedAt < ROUTE_CHECK_INTERVAL_MS;
    if (isFresh && !force && !state.pending) return;
    state.pending ??= this.check(connection, settings, state).finally(() => {
      state.pending = undefined;
    });
    await state.pending;
  }

  private async check(
    connection: RecordConnection,
    settings: RecordLibrarySettings,
    state: RecordRouteState,
  ): Promise<void> {
    const failures = new Map<RecordRoute, unknown>();
    for (const route of state.failed === 'internal' ? ROUTES.toReversed() : ROUTES) {
      if (isKept(state)) return;
      try {
        await this.verifyRoute(routeEndpoint(connection, settings, route));
        if (isKept(state)) return;
        Object.assign(state, { active: route, verified: true, checkedAt: performance.now(), failed: null });
        return;
      } catch (error) {
        failures.set(route, error);
      }
    }
    if (isKept(state)) return;
    state.verified = false;
    state.failed = null;
    if ([...failures.values()].every((error) => codeOf(error) === NOT_APPROVED)) {
      throw connectionError(
        'Neither address has a trusted certificate. Verify one address with your server administrator, then use Settings > Connections > Edit > Review certificate fingerprints manually.',
      );
    }
    const told = ROUTES.map((route) => `${route}: ${messageOf(failures.get(route))}`).join('; ');
    throw connectionError(`No verified Record / WebDAV address (${told})`);
  }

  /** An address passes when one of the first media files can be read there, not only its record. */
  private async verifyRoute(endpoint: RecordConnection): Promise<RecordSearchResult> {
    const session = await this.sessions.open(endpoint);
    try {
      if (!(await session.isThere())) throw connectionError('Record library does not answer');
      const found = await search(session, FILES_TO_TRY);
      let failure = connectionError('Could not verify a readable WebDAV file on this address');
      const passOver = (error: ServiceError) => {
        if (codeOf(error) !== FILE_REFUSED) throw error;
        failure = error;
      };
      for (const id of found.hits) {
        const file = fileIn(await session.read(`${id}:media.source`));
        if (!isFileId(file)) continue;
        if (await checkFileSize(session, webdavPath(mediaPathOf(id, file))).catch(passOver)) return found;
      }
      throw failure;
    } finally {
      session.close();
    }
  }

  async test(connection: RecordConnection): Promise<RecordSearchResult> {
    const settings = parseSettings(connection);
    const locked = settings.vpnUrl && this.routeState(connection, settings).locked;
    if (locked) return this.verifyRoute(routeEndpoint(connection, settings, locked));
    const session = await this.open(connection, { force: true });
    try {
      return await search(session, 1);
    } finally {
      session.close();
    }
  }

  routeStatus(connection: RecordConnection): RecordRouteStatus {
    const settings = parseSettings(connection);
    if (!settings.vpnUrl) return { vpnUrl: '', active: null, locked: false };
    const { active, locked } = this.routeState(connection, settings);
    return { vpnUrl: settings.vpnUrl, active, locked: locked !== null };
  }

  /** `persist` stores the choice, so that it outlasts a restart; when it fails, nothing has changed. */
  setRouteLock(
    connection: RecordConnection,
    locked: boolean,
    persist: (route: RecordRoute | null) => void,
  ): RecordRouteStatus {
    const state = this.routeState(connection, parseSettings(connection));
    if (locked && !state.locked && !(state.active && state.verified)) {
      throw refusal('Test the connection successfully before locking the broadcast route', 409);
    }
    const route = locked ? state.active : null;
    persist(route);
    state.locked = route;
    if (!route) state.checkedAt = NEVER;
    return this.routeStatus(connection);
  }

  /** That address has failed somebody: the next one who opens looks for one that answers. */
  invalidateRouteCheck(connection: RecordConnection, address: URL): void {
    const settings = parseSettings(connection);
    if (settings.vpnUrl) this.invalidate(this.routeState(connection, settings), routeOf(settings, address));
  }

  /** Several can fail at the same address, the last of them when another one is in use already. */
  private invalidate(state: RecordRouteState, route: RecordRoute | null): void {
    if (state.active !== route) return;
    state.checkedAt = NEVER;
    if (state.locked) return;
    state.verified = false;
    state.failed = route;
  }
}

const routeOf = ({ url }: RecordLibrarySettings, { origin }: URL): RecordRoute =>
  origin === url.origin ? 'internal' : 'vpn';

/** An address that works stays while anybody uses it. What is read through one that has failed goes on by itself. */
const isKept = ({ locked, users, verified }: RecordRouteState): boolean => locked !== null || (verified && users > 0);

/** One of the addresses, as if it were the only one. */
function routeEndpoint(
  connection: RecordConnection,
  { username, password, fingerprint, vpnFingerprint, vpnUrl }: RecordLibrarySettings,
  route: RecordRoute,
): RecordConnection {
  const approved = route === 'internal' ? fingerprint : vpnFingerprint;
  const auth = JSON.stringify({ username, password, fingerprint: approved, allowTrustedCertificate: true });
  return { ...connection, url: route === 'internal' ? connection.url : vpnUrl!, auth };
}
