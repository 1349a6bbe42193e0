/*
 * Keeps the saved streams in one JSON file and remembers which of them is active. Each operation
 * reads the whole file, and each change alters that copy in memory and writes it back, so nothing
 * is cached between calls. Reading repairs what it can, so the rest may rely on at least one
 * profile, distinct ids and an active id that exists. Stream keys are decrypted on reading and
 * sealed on writing; the sealed text travels along with the profile, so that a key that can't be
 * opened survives a save.
 */
import { randomUUID } from 'node:crypto';
import { readFileSync } from 'node:fs';
import type { RtmpConfig } from '../../../shared/outputs.ts';
import type { KeyStore } from '../../platform/DesktopPlatform.ts';
import { coded, codeOf, messageOf } from '../../utils/errors.ts';
import { replaceFileSync, setAside } from '../../utils/files/onDisk.ts';
import { asText, isRecord } from '../../utils/looseValues.ts';
import { DEFAULT_RTMP_CONFIG } from './config.ts';

/** A profile with its key as it lies in the file: what can't be decrypted now is kept for later. */
interface Stored extends RtmpConfig {
  id: string;
  createdAt: string;
  updatedAt: string;
  /**
   * Base64 of the sealed key. Empty beside a filled `streamKey` means that the key has still to be
   * sealed on writing.
   */
  encryptedStreamKey: string;
}
interface Store {
  activeProfileId: string;
  profiles: Stored[];
}

const now = () => new Date().toISOString();
/**
 * Takes up to 120 letters, digits, underscores and hyphens. Anything else, such as 'b c', gives
 * the fallback.
 */
const profileId = (value: unknown, fallback = '') => {
  const id = asText(value).trim().slice(0, 120);
  return /^[\w-]+$/.test(id) ? id : fallback;
};

function makeProfile(id: string, values: Partial<Stored> = {}): Stored {
  const time = now();
  // Later entries win: `values` replace the defaults, and the id given as an argument replaces one
  // in `values`.
  return { ...DEFAULT_RTMP_CONFIG, encryptedStreamKey: '', createdAt: time, updatedAt: time, ...values, id };
}

/** The operator's saved streams, in one file that only the operator can read. */
export class RtmpProfiles {
  constructor(
    private readonly path: string,
    private readonly keyStore: KeyStore,
    private readonly warn: (message: string, details: unknown) => void,
  ) {}

  list() {
    const { activeProfileId, profiles } = this.read();
    // Leaves out only the sealed text; `streamKey` stays, empty where it couldn't be decrypted.
    return { version: 2, activeProfileId, profiles: profiles.map(({ encryptedStreamKey: _, ...profile }) => profile) };
  }

  active(): RtmpConfig {
    const { streamName, server, outputId, streamKey } = activeOf(this.read());
    return { streamName, server, outputId, streamKey };
  }

  /** Stores a configuration in the active profile. */
  save(config: RtmpConfig): void {
    const store = this.read();
    const profile = activeOf(store);
    // `profile` is the object inside `store`, so changing it here is what gets written below.
    Object.assign(profile, {
      streamName: asText(config.streamName),
      server: asText(config.server),
      outputId: asText(config.outputId) || 'render1',
      updatedAt: now(),
    });
    // An empty key erases one that could be read, since the two differ. Clearing the sealed text
    // together with it makes `encrypted` seal the new key.
    const streamKey = asText(config.streamKey);
    // an unreadable key looks empty: only a key that the operator changed replaces it
    if (streamKey !== profile.streamKey) Object.assign(profile, { streamKey, encryptedStreamKey: '' });
    this.write(store);
  }

  create(): RtmpConfig {
    const store = this.read();
    // The name follows the number of streams and may repeat after a removal; the random id tells
    // them apart.
    const streamName = `Stream ${store.profiles.length + 1}`;
    const profile = makeProfile(randomUUID(), { streamName, server: '' });
    store.profiles.push(profile);
    store.activeProfileId = profile.id;
    this.write(store);
    return profile;
  }

  select(requested: unknown): RtmpConfig {
    const store = this.read();
    // `indexOf` throws for an unknown id, so an entry is certain here and nothing is written on
    // failure.
    const profile = store.profiles[indexOf(store, requested)]!;
    store.activeProfileId = profile.id;
    this.write(store);
    return profile;
  }

  remove(requested: unknown): RtmpConfig {
    const store = this.read();
    if (store.profiles.length <= 1) throw coded('At least one saved stream must remain.', 'RTMP_PROFILE_REQUIRED');
    const index = indexOf(store, requested);
    const [removed] = store.profiles.splice(index, 1);
    if (removed?.id === store.activeProfileId) {
      // After the splice the same index holds the next stream: removing the second of three
      // activates the former third. Removing the last leaves nothing there, so the new last one is
      // taken.
      store.activeProfileId = (store.profiles[index] ?? store.profiles.at(-1)!).id;
    }
    this.write(store);
    return activeOf(store);
  }

  private read(): Store {
    try {
      return this.parse(JSON.parse(readFileSync(this.path, 'utf8')));
    } catch (error) {
      // A file that doesn't exist yet is the normal first start: the default profile lives in
      // memory until something is saved. Any other error, including a failed parse, sets the file
      // aside first.
      if (codeOf(error) !== 'ENOENT') this.keepUnreadable(error);
      return { activeProfileId: 'default', profiles: [makeProfile('default')] };
    }
  }

  /** The next change would write over it: the operator's keys may still be in there. */
  private keepUnreadable(error: unknown): void {
    let keptAs: string | undefined;
    try {
      keptAs = setAside(this.path);
    } catch {
      // where the file can't be moved, the next change can't replace it either
    }
    this.warn('[RTMP] Could not read broadcast settings', { message: messageOf(error), keptAs });
  }

  private parse(root: unknown): Store {
    // Valid JSON that isn't an object is treated like a broken file, since `read` catches this.
    if (!isRecord(root)) throw new SyntaxError('The file holds no settings');
    const many = Array.isArray(root.profiles) && root.profiles.length > 0;
    // Without a filled list the top level itself is read as the only profile, which is how older
    // files are laid out.
    const entries = many ? (root.profiles as unknown[]) : [{ ...root, id: 'default' }];
    const profiles: Stored[] = [];
    for (const [index, entry] of entries.entries()) {
      // An entry that isn't an object still yields a profile with default values, so the positions
      // of the others don't move.
      profiles.push(this.parseProfile(isRecord(entry) ? entry : {}, index, new Set(profiles.map(({ id }) => id))));
    }
    const active = profileId(root.activeProfileId);
    // An active id that is missing, malformed or unknown falls back to the first profile.
    const activeProfileId = profiles.some(({ id }) => id === active) ? active : profiles[0]!.id;
    return { activeProfileId, profiles };
  }

  private parseProfile(entry: Record<string, unknown>, index: number, taken: Set<string>): Stored {
    const number = index + 1;
    let id = profileId(entry.id, index === 0 ? 'default' : `stream-${number}`);
    // Appends the position until the id is free: a second 'a' in second place becomes 'a-2'.
    while (taken.has(id)) id += `-${number}`;
    const encryptedStreamKey = asText(entry.encryptedStreamKey);
    return {
      id,
      streamName: (asText(entry.streamName) || `Stream ${number}`).slice(0, 120),
      server: asText(entry.server).slice(0, 2048),
      outputId: entry.outputId === 'render2' ? 'render2' : 'render1',
      streamKey: this.decrypted(encryptedStreamKey),
      encryptedStreamKey,
      createdAt: asText(entry.createdAt) || asText(entry.updatedAt) || now(),
      updatedAt: asText(entry.updatedAt) || now(),
    };
  }

  private decrypted(sealed: string): string {
    // An empty result stands for no key as well as for one that can't be opened now;
    // `encryptedStreamKey` tells them apart.
    if (!sealed || !this.keyStore.available()) return '';
    try {
      return this.keyStore.decrypt(Buffer.from(sealed, 'base64'));
    } catch {
      return '';
    }
  }

  private encrypted({ streamKey, encryptedStreamKey }: Stored): string {
    // Sealed text that is already there is written back unchanged, even if it couldn't be opened.
    // When the key store isn't available, a new key is left out of the file and not written in
    // plain text.
    if (encryptedStreamKey || !streamKey || !this.keyStore.available()) return encryptedStreamKey;
    return this.keyStore.encrypt(streamKey).toString('base64');
  }

  private write({ activeProfileId, profiles }: Store): void {
    // Built field by field, so that the plain `streamKey` doesn't get into the file. The limits
    // match those used on reading.
    const stored = profiles.map((profile) => ({
      id: profile.id,
      streamName: profile.streamName.slice(0, 120),
      server: profile.server.slice(0, 2048),
      outputId: profile.outputId === 'render2' ? 'render2' : 'render1',
      encryptedStreamKey: this.encrypted(profile),
      createdAt: profile.createdAt,
      updatedAt: profile.updatedAt,
    }));
    const text = JSON.stringify({ version: 2, activeProfileId, profiles: stored }, null, 2);
    replaceFileSync(this.path, text, { secret: true });
  }
}

/**
 * The list has to hold at least one profile, which `parse` ensures and `remove` preserves.
 */
const activeOf = (store: Store): Stored =>
  store.profiles.find(({ id }) => id === store.activeProfileId) ?? store.profiles[0]!;

function indexOf(store: Store, requested: unknown): number {
  // A malformed id becomes an empty string, which no stored profile has, so it ends in the same
  // error as an unknown one.
  const id = profileId(requested);
  const index = store.profiles.findIndex((profile) => profile.id === id);
  if (index < 0) throw coded('The selected stream could not be found.', 'RTMP_PROFILE_NOT_FOUND');
  return index;
}
