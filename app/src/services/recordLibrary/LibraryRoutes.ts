import { setTimeout } from 'node:timers/promises';
import type { RecordRoute, RecordRouteStatus } from '../../../shared/recordLibrary.ts';
import { codeOf, messageOf, refusal, type ServiceError } from '../../utils/errors.ts';
import { checkFileSize, FILE_REFUSED, fileIn, type RecordSearchResult, search } from './assets.ts';
import { connectionError, NOT_APPROVED } from './failures.ts';
import { isFileId, mediaPathOf, webdavPath } from './mediaPaths.ts';
import type { RecordSessionHandle, SessionPool } from './SessionPool.ts';
import type { RecordConnection, RecordLibrarySettings } from './settings.ts';

const ROUTES: RecordRoute[] = ['internal', 'vpn'];
const ROUTE_CHECK_INTERVAL_MS = 15_000;
const FILES_TO_TRY = 6;
/** Nobody on air waits longer for one address alone. */
const SLOW_MS = 1500;
const NEVER = Number.NEGATIVE_INFINITY;

/** The two addresses of one library: chooses between them, and keeps the choice while somebody relies on it. */
export class LibraryRoutes {
  private locked: RecordRoute | null;
  private active: RecordRoute | null;
  /** Open handles. */
  private users = 0;
  /** When the active address last passed; long ago when it never did, or has failed since. */
  private checkedAt = NEVER;
  private verified = false;
  /** Failed a moment ago: the other one is tried first. */
  private failed: RecordRoute | null = null;
  private checking: Promise<void> | undefined;

  constructor(
    private readonly sessions: SessionPool,
    private readonly connection: RecordConnection,
    private readonly settings: RecordLibrarySettings,
  ) {
    this.locked = settings.lockedRoute ?? null;
    this.active = this.locked;
  }

  /** A session at the right address. `onAir`: for somebody who can't wait for a better one than the one that works. */
  async open({ force = false, onAir = false } = {}): Promise<RecordSessionHandle> {
    if (!(onAir && this.verified)) await this.select(force);
    const route = this.active;
    try {
      return await (onAir && !this.locked ? this.openSoon() : this.openAt(this.active!));
    } catch (error) {
      this.invalidate(route);
      if (this.locked) throw error;
    }
    // the address went silent since it was checked: the other one takes over
    await this.select();
    return this.openAt(this.active!);
  }

  /** Where the address in use takes long to let anybody in, the other one is tried as well: the quicker one serves. */
  private async openSoon(): Promise<RecordSessionHandle> {
    // somebody else may have changed it before this one loses patience
    const other = this.active === 'internal' ? 'vpn' : 'internal';
    const opening = this.openAt(this.active!);
    const opened = opening.then(
      () => true,
      () => true,
    );
    if (await Promise.race([opened, setTimeout(SLOW_MS, false, { ref: false })])) return opening;
    const second = this.openAt(other);
    const quicker = await Promise.any([opening, second]);
    for (const each of [opening, second]) each.then((one) => one !== quicker && one.close()).catch(() => {});
    const route = this.routeTo(quicker.settings.url);
    if (route !== this.active) this.passed(route);
    return quicker;
  }

  private async openAt(route: RecordRoute): Promise<RecordSessionHandle> {
    this.users += 1;
    try {
      const session = await this.sessions.open(this.endpoint(route), { patient: this.locked !== null });
      let isClosed = false;
      const close = () => {
        if (!isClosed) this.users -= 1;
        isClosed = true;
        session.close();
      };
      return { ...session, close };
    } catch (error) {
      this.users -= 1;
      throw error;
    }
  }

  /** An address that works stays while anybody uses it. What is read through one that has failed goes on by itself. */
  private get isKept(): boolean {
    return this.locked !== null || (this.verified && this.users > 0);
  }

  private async select(force = false): Promise<void> {
    if (this.isKept) return;
    const isFresh = this.active && performance.now() - this.checkedAt < ROUTE_CHECK_INTERVAL_MS;
    if (isFresh && !force && !this.checking) return;
    this.checking ??= this.check().finally(() => {
      this.checking = undefined;
    });
    await this.checking;
  }

  private async check(): Promise<void> {
    const failures = new Map<RecordRoute, unknown>();
    for (const route of this.failed === 'internal' ? ROUTES.toReversed() : ROUTES) {
      if (this.isKept) return;
      try {
        await this.verify(route);
        if (!this.isKept) this.passed(route);
        return;
      } catch (error) {
        failures.set(route, error);
      }
    }
    if (this.isKept) return;
    this.verified = false;
    this.failed = null;
    if ([...failures.values()].every((error) => codeOf(error) === NOT_APPROVED)) {
      throw connectionError(
        'Neither address has a trusted certificate. Verify one address with your server administrator, then use Settings > Connections > Edit > Review certificate fingerprints manually.',
      );
    }
    const told = ROUTES.map((route) => `${route}: ${messageOf(failures.get(route))}`).join('; ');
    throw connectionError(`No verified Record / WebDAV address (${told})`);
  }

  private passed(route: RecordRoute): void {
    this.active = route;
    this.verified = true;
    this.checkedAt = performance.now();
    this.failed = null;
  }

  /** An address passes when one of the first media files can be read there, not only its record. */
  private async verify(route: RecordRoute): Promise<RecordSearchResult> {
    const session = await this.sessions.open(this.endpoint(route));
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

  /** Nothing when no address is locked. */
  verifyLocked(): Promise<RecordSearchResult> | undefined {
    return this.locked ? this.verify(this.locked) : undefined;
  }

  get status(): Pick<RecordRouteStatus, 'active' | 'locked'> {
    return { active: this.active, locked: this.locked !== null };
  }

  /** `persist` stores the choice, so that it outlasts a restart; when it fails, nothing has changed. */
  lock(locked: boolean, persist: (route: RecordRoute | null) => void): void {
    if (locked && !this.locked && !(this.active && this.verified)) {
      throw refusal('Test the connection successfully before locking the broadcast route', 409);
    }
    const route = locked ? this.active : null;
    persist(route);
    this.locked = route;
    if (!route) this.checkedAt = NEVER;
  }

  /** That address has failed somebody: the next one who opens looks for one that answers. */
  failedAt(address: URL): void {
    this.invalidate(this.routeTo(address));
  }

  /** Several can fail at the same address, the last of them when another one is in use already. */
  private invalidate(route: RecordRoute | null): void {
    if (this.active !== route) return;
    this.checkedAt = NEVER;
    if (this.locked) return;
    this.verified = false;
    this.failed = route;
  }

  private routeTo({ origin }: URL): RecordRoute {
    return origin === this.settings.url.origin ? 'internal' : 'vpn';
  }

  /** One of the addresses, as if it were the only one. */
  private endpoint(route: RecordRoute): RecordConnection {
    const { username, password, fingerprint, vpnFingerprint, vpnUrl } = this.settings;
    const approved = route === 'internal' ? fingerprint : vpnFingerprint;
    const auth = JSON.stringify({ username, password, fingerprint: approved, allowTrustedCertificate: true });
    return { ...this.connection, url: route === 'internal' ? this.connection.url : vpnUrl!, auth };
  }
}
