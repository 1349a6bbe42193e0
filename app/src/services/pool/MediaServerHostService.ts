/*
 * Keeps the state of the shared folder in a settings file that is read anew for each operation, so
 * no copy in memory can grow stale. Changes follow one path: load the settings, alter them, make
 * sure that the owner has the folder as a source, save, and report through `getStatus`. The
 * methods for serving others, `isTokenValid` and `getSharedPool`, read the same file, so a stop or
 * a new key takes effect with the next call.
 */
import { timingSafeEqual } from 'node:crypto';
import { networkInterfaces } from 'node:os';
import { dirname, join, resolve } from 'node:path';
import type { MediaServerStatus } from '../../../shared/mediaServer.ts';
import type { Config } from '../../config/index.ts';
import type { ListedConnection } from '../../repositories/switchers/TricasterConnectionRepository.ts';
import { messageOf, refusal } from '../../utils/errors.ts';
import { statIfThere } from '../../utils/files/onDisk.ts';
import { asText } from '../../utils/looseValues.ts';
import { askFiles } from '../media/fileCalls.ts';
import type { SourceFolder } from '../media/sources/SourceFolder.ts';
import { sourceTypeOf } from '../switchers/sourceTypes.ts';
import type { TricasterConnectionService } from '../switchers/TricasterConnectionService.ts';
import { makePool } from './makePool.ts';
import { connectionTo, keepPoolConnection, type PoolOwner } from './poolConnection.ts';
import {
  generateToken,
  type MediaServerSettings,
  normalizeOwnerId,
  readPoolSettings,
  writePoolSettings,
} from './poolSettings.ts';

const DEFAULT_POOL_NAME = 'MediaPool';
/**
 * Stands in as the connection id when the pool is no source of an owner.
 */
const NO_SOURCE = 0;
/**
 * Source types that don't make `tricasterActive` true.
 */
const NO_SWITCHERS = ['media_server', 'local_folder'];

/** What other desktops reach: a folder, which is a source of its owner as well. */
export interface SharedPool extends SourceFolder {
  connectionId: number;
  owner: PoolOwner | null;
}

/** The folder that this desktop shares with others on the network: whether, which one, with what key, and whose it is. */
export class MediaServerHostService {
  readonly settingsPath: string;
  readonly defaultPoolPath: string;

  /**
   * A bound port of 0, also the default, means that none is known yet; the configured port is
   * reported then.
   */
  constructor(
    private readonly config: Pick<Config, 'database' | 'server'>,
    readonly tricasterConnectionService: TricasterConnectionService,
    private readonly boundPort: () => number = () => 0,
  ) {
    // All lies beside the database: with `data/database.sqlite` the settings are
    // `data/media-server.json` and the default folder is `data/MediaPool`.
    const dataPath = dirname(config.database.path);
    this.settingsPath = join(dataPath, 'media-server.json');
    this.defaultPoolPath = join(dataPath, DEFAULT_POOL_NAME);
  }

  /** Whoever is named takes the pool over; nobody does when nobody is named. */
  async getStatus(userId: unknown = null, teamId: unknown = null): Promise<MediaServerStatus> {
    const settings = this.loadSettings();
    const isClaimed = this.claimOwner(settings, userId, teamId);
    // Comes before saving: if the new owner can't get the source, this throws and the file still
    // names the old one. While the pool is off, the owner changes without a source being made.
    if (settings.enabled) this.ensurePoolConnection(settings);
    if (isClaimed) this.saveSettings(settings);
    const { enabled, token, poolPath, ownerUserId, ownerTeamId } = settings;
    const connections = this.getMediaConnections(ownerUserId, ownerTeamId);
    const own = connectionTo(poolPath, connections);
    return {
      enabled,
      poolPath,
      poolExists: await folderExists(poolPath),
      token: enabled ? token : '',
      lanAddresses: this.getLanAddresses(),
      serverPort: this.getServerPort(),
      tricasterActive: connections.some((connection) => !NO_SWITCHERS.includes(sourceTypeOf(connection))),
      hasLocalFolderSource: own !== undefined,
      baseUrl: this.getBaseUrl(),
    };
  }

  /**
   * The folder is made first, so a folder that can't be made leaves the settings as they were.
   */
  async start(userId: unknown = null, teamId: unknown = null): Promise<MediaServerStatus> {
    await makePool({ root: this.loadSettings().poolPath });
    // Read again after the wait, since another call may have saved in the meantime and an older
    // copy would overwrite that.
    const settings = this.loadSettings();
    settings.enabled = true;
    // Only a missing key is made; an existing one survives stop and start.
    settings.token ||= generateToken();
    return this.keepFor(userId, teamId, settings);
  }

  /** The key stays: whoever has it is served again after the next start. */
  stop(): Promise<MediaServerStatus> {
    this.saveSettings({ ...this.loadSettings(), enabled: false });
    // Names nobody, so stopping leaves the owner as he is.
    return this.getStatus();
  }

  async setPoolPath(poolPath: string, userId: unknown = null, teamId: unknown = null): Promise<MediaServerStatus> {
    // A blank path means the default folder, and a relative one is resolved against the working
    // directory, so the stored path is absolute.
    const folder = resolve(poolPath.trim() || this.defaultPoolPath);
    await makePool({ root: folder });
    const settings = this.loadSettings();
    settings.poolPath = folder;
    return this.keepFor(userId, teamId, settings);
  }

  /**
   * The shared end of `start` and `setPoolPath`. Owner, source and file are handled in this order:
   * the source belongs to the owner just set, and saving comes last. The status is then asked for
   * with the owner already stored, so it claims nothing again.
   */
  private keepFor(userId: unknown, teamId: unknown, settings: MediaServerSettings): Promise<MediaServerStatus> {
    this.claimOwner(settings, userId, teamId);
    // without it nothing is shared: a start that fails leaves the pool off
    this.ensurePoolConnection(settings);
    this.saveSettings(settings);
    return this.getStatus(settings.ownerUserId, settings.ownerTeamId);
  }

  /** Whoever has the old key is served no longer. */
  rotateToken(): Promise<MediaServerStatus> {
    // Works whether the pool is on or off, but the status shows the new key only while it is on.
    this.saveSettings({ ...this.loadSettings(), token: generateToken() });
    return this.getStatus();
  }

  isTokenValid(suppliedToken: unknown): boolean {
    const { enabled, token } = this.loadSettings();
    // Both sides are trimmed, so a key pasted with spaces around it still fits.
    const [known, given] = [token, suppliedToken].map((one) => Buffer.from(asText(one).trim())) as [Buffer, Buffer];
    // Without the check for an empty key, a missing one would match an empty guess, as both have
    // length 0. The lengths are compared first because `timingSafeEqual` throws when they differ.
    return enabled && known.length > 0 && known.length === given.length && timingSafeEqual(known, given);
  }

  /** The pool as others reach it, while it is on. */
  getSharedPool(): SharedPool {
    const settings = this.loadSettings();
    if (!settings.enabled) throw refusal('Media server is not running on this Torva client', 409);
    const source = this.ownSource(settings);
    // The user id can't be null here: without one `ensurePoolConnection` returns null, and then
    // there is no owner either.
    const owner = source && { userId: settings.ownerUserId!, teamId: settings.ownerTeamId };
    return { connectionId: source?.id ?? NO_SOURCE, root: resolve(settings.poolPath), owner };
  }

  /** An owner who can't have the source any more doesn't keep others from the pool. */
  private ownSource(settings: MediaServerSettings): ListedConnection | null {
    try {
      // May create or adjust the source, not just find it. When that throws, the pool is still
      // shared, with connection id 0 and no owner.
      return this.ensurePoolConnection(settings);
    } catch (error) {
      console.warn('[MediaServerHostService] The pool is no source of its owner:', messageOf(error));
      return null;
    }
  }

  /**
   * Only looks, unlike `ensurePoolConnection`: nothing is created, and it also answers while the
   * pool is off.
   */
  getPoolConnection(): ListedConnection | null {
    const { poolPath, ownerUserId, ownerTeamId } = this.loadSettings();
    return connectionTo(poolPath, this.getMediaConnections(ownerUserId, ownerTeamId)) ?? null;
  }

  getOwnerContext(): { userId: number | null; teamId: number | null } {
    const { ownerUserId, ownerTeamId } = this.loadSettings();
    return { userId: ownerUserId, teamId: ownerTeamId };
  }

  /**
   * An empty list stands for no owner as well as for a failed lookup, so `getStatus` can still
   * report the rest.
   */
  getMediaConnections(userId: unknown, teamId: unknown): ListedConnection[] {
    const owner = normalizeOwnerId(userId);
    if (owner === null) return [];
    try {
      return this.tricasterConnectionService.getConnections(owner, normalizeOwnerId(teamId));
    } catch (error) {
      console.warn('[MediaServerHostService] The sources of the pool’s owner are unknown:', messageOf(error));
      return [];
    }
  }

  /** Whether the pool has another owner now. */
  claimOwner(settings: MediaServerSettings, userId: unknown, teamId: unknown): boolean {
    // Both ids count: the same user with another team is a new owner. The settings object is
    // changed in place, and the caller has to save it.
    const [ownerUserId, ownerTeamId] = [normalizeOwnerId(userId), normalizeOwnerId(teamId)];
    if (ownerUserId === null) return false;
    if (settings.ownerUserId === ownerUserId && settings.ownerTeamId === ownerTeamId) return false;
    Object.assign(settings, { ownerUserId, ownerTeamId });
    return true;
  }

  /**
   * Null means that the pool has no owner. Errors pass through: `keepFor` relies on that to stop
   * before saving, while `ownSource` catches them.
   */
  ensurePoolConnection(settings: MediaServerSettings): ListedConnection | null {
    const { poolPath, ownerUserId: userId, ownerTeamId: teamId } = settings;
    if (userId === null) return null;
    return keepPoolConnection(this.tricasterConnectionService, { userId, teamId }, poolPath);
  }

  loadSettings(): MediaServerSettings {
    return readPoolSettings(this.settingsPath, this.defaultPoolPath);
  }

  saveSettings(settings: MediaServerSettings): void {
    writePoolSettings(this.settingsPath, settings);
  }

  getLanAddresses(): string[] {
    const addresses = Object.values(networkInterfaces()).flatMap((entries) => entries ?? []);
    return addresses.filter(({ family, internal }) => family === 'IPv4' && !internal).map(({ address }) => address);
  }

  /** The one that the server got: the configured one may have been taken. */
  getServerPort(): number {
    // `||` and not `??`, because 0 has to fall through to the configured port.
    return this.boundPort() || this.config.server.port;
  }

  /**
   * Takes the first address found; a computer with several networks has others, listed in
   * `lanAddresses`.
   */
  getBaseUrl(): string {
    return `http://${this.getLanAddresses()[0] ?? 'localhost'}:${this.getServerPort()}`;
  }
}

/** A disk that doesn't answer counts as gone: the pool can still be stopped, or moved. */
const folderExists = (root: string): Promise<boolean> =>
  askFiles(root, () => statIfThere(root)).then(
    (found) => found !== null,
    () => false,
  );
