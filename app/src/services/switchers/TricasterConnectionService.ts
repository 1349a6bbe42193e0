/*
 * Stands between what a page enters and what the repository stores. Adding and updating run
 * through the same normalization, then look for a namesake, and only then write, so a refused
 * change leaves the row as it was. Credentials are sealed just before a write and opened only when
 * a single source is looked up by id; the list comes from the repository as it is. The constructor
 * hands the repository to the vault before any method can run.
 */
import type { Connection } from '../../database/connection.ts';
import {
  type EnteredConnection,
  type ListedConnection,
  type StoredConnection,
  TricasterConnectionRepository,
} from '../../repositories/switchers/TricasterConnectionRepository.ts';
import { messageOf, refusal } from '../../utils/errors.ts';
import { asText } from '../../utils/looseValues.ts';
import type { CredentialVault } from '../../utils/secrets/credentialVault.ts';
import { MediaLibraryStore } from '../media/library/MediaLibraryStore.ts';
import { normalizeSourceType } from './sourceTypes.ts';

/** A source with its credentials opened: what everything that talks to a device works with. */
export type TricasterConnection = StoredConnection;

/** What a page sends of a connection. Flags count by their truth. */
export interface ConnectionSettings {
  auth?: unknown;
  sourceType?: unknown;
  targetDdr?: unknown;
  showOnSwitcher?: unknown;
  useTricasterMediaPlayer?: unknown;
  useNdiVideo?: unknown;
}

interface Chosen {
  /** By somebody who isn't at this computer. */
  chosenElsewhere?: boolean;
}

const ALREADY_EXISTS = 'Media source already exists';

/** The media sources and switchers of an account, and the library of what lies in them. Credentials lie encrypted. */
export class TricasterConnectionService extends MediaLibraryStore {
  private readonly connections: TricasterConnectionRepository;

  constructor(
    db: Connection,
    private readonly vault: CredentialVault,
  ) {
    super(db);
    this.connections = new TricasterConnectionRepository(db);
    vault.sealOlder(this.connections, 'media sources');
  }

  getConnections(userId: number, teamId: number | null = null): ListedConnection[] {
    return this.connections.list(userId, teamId);
  }

  getConnection(id: number): TricasterConnection | undefined {
    const stored = this.connections.find(id);
    // An unknown id stays undefined. The spread makes a new object, so the opened secret replaces
    // the sealed one in the result only, not in what the repository returned.
    return stored && { ...stored, auth: this.opened(stored) };
  }

  addConnection(
    userId: number,
    teamId: number | null,
    name: unknown,
    url: unknown,
    settings: ConnectionSettings & Chosen = {},
  ): TricasterConnection {
    const entered = this.entered(name, url, settings);
    // Checked after trimming: a name of nothing but spaces counts as missing.
    if (!entered.name || !entered.url) throw refusal('Name and URL required');
    const owner = { user_id: userId, team_id: teamId };
    if (this.connections.idOf(entered.name, owner)) throw refusal(ALREADY_EXISTS, 409);
    // The default holds only where the flag is undefined; null or false turns NDI video off. With
    // nothing said, 'atem' becomes 'blackmagic_atem' and gets 0, while 'media_server' gets 1. An
    // update has no such default: there a flag left out becomes 0.
    const { useTricasterMediaPlayer, useNdiVideo = entered.source_type !== 'blackmagic_atem' } = settings;
    const flags = {
      use_tricaster_media_player: flag(useTricasterMediaPlayer),
      use_ndi_video: flag(useNdiVideo),
      chosen_elsewhere: flag(settings.chosenElsewhere),
    };
    // Read back by its new id, so the caller gets the same form as from a lookup, with the
    // credentials opened. The sealed auth is written last in the object.
    return this.getConnection(
      this.connections.create({ ...entered, ...flags, ...owner, auth: this.sealed(settings.auth) }),
    )!;
  }

  /** Keeps the stored credentials when none are given; blank ones clear them. */
  updateConnection(
    id: number,
    { name, url, ...settings }: ConnectionSettings & Chosen & { name: unknown; url: unknown },
  ): boolean {
    const entered = this.entered(name, url, settings);
    const stored = this.connections.find(id);
    if (!stored || !entered.name || !entered.url) return false;
    // Finding the source itself is no conflict, or saving it without a new name would be refused.
    const namesake = this.connections.idOf(entered.name, stored);
    if (namesake && namesake !== id) throw refusal(ALREADY_EXISTS, 409);
    const isSamePlace = stored.url === entered.url && stored.source_type === entered.source_type;
    // A change made at this computer always clears the mark. One made elsewhere leaves it clear
    // only if the URL and type stay the same and it was clear before: new credentials for a source
    // chosen here keep 0, a new URL sets 1.
    const isChosenHere = !settings.chosenElsewhere || (isSamePlace && !stored.chosen_elsewhere);
    return this.connections.update(id, {
      ...entered,
      chosen_elsewhere: flag(!isChosenHere),
      use_tricaster_media_player: flag(settings.useTricasterMediaPlayer),
      use_ndi_video: flag(settings.useNdiVideo),
      ...(settings.auth !== undefined && { auth: this.sealed(settings.auth) }),
    });
  }

  updateConnectionAuth(id: number, auth: string): boolean {
    return this.connections.update(id, { auth: this.sealed(auth) });
  }

  deleteConnection(id: number): boolean {
    return this.connections.delete(id);
  }

  updateLastConnected(id: number): void {
    this.connections.markConnected(id);
  }

  /**
   * Unknown source types end as 'tricaster'. ' DDR2 ' is stored as 'ddr2', while 'ddr5' or nothing
   * falls back to 'ddr1'. Types other than 'tricaster' get 0 for the switcher, whatever the page
   * sent.
   */
  private entered(name: unknown, url: unknown, { sourceType, targetDdr, showOnSwitcher }: ConnectionSettings) {
    const source_type = normalizeSourceType(sourceType);
    const player = asText(targetDdr).trim().toLowerCase();
    return {
      name: asText(name).trim(),
      url: asText(url).trim(),
      source_type,
      target_ddr: /^ddr[1-4]$/.test(player) ? player : 'ddr1',
      show_on_switcher: flag(source_type === 'tricaster' && showOnSwitcher),
    } satisfies Partial<EnteredConnection>;
  }

  /**
   * Blank credentials become null rather than a sealed empty text, which lets the opening side
   * skip the vault.
   */
  private sealed(auth: unknown): string | null {
    const secret = asText(auth).trim();
    return secret ? this.vault.seal(secret) : null;
  }

  /** Credentials whose key is lost count as none: their source can still be changed or deleted. */
  private opened({ id, auth }: StoredConnection): string | null {
    try {
      return auth === null ? null : this.vault.open(auth);
    } catch (error) {
      console.warn(`[TricasterConnectionService] The credentials of source ${id} can't be read: ${messageOf(error)}`);
      return null;
    }
  }
}

/**
 * Any text that isn't empty counts as true, so 'false' gives 1.
 */
const flag = (value: unknown) => (value ? 1 : 0);
