import { parse } from 'node:path';
import { refusal } from '../../utils/errors.ts';
import { tooLarge } from '../media/cacheSource.ts';
import { readPins, readSettings } from './cacheSettings.ts';
import { type Entry, entriesIn, partsIn, removeFile } from './folder.ts';
import { type CopyMetadata, versionedKey } from './versions.ts';

export const GIB = 1024 ** 3;

/** The copies, as far as clearing them needs to know. */
interface Copies {
  readonly root: string;
  readonly syncProtection: ReadonlySet<string>;
  readonly replaced: ReadonlySet<string>;
  isLent(path: string): boolean;
  metadataOf(key: string): Promise<CopyMetadata | null>;
  removeMetadata(key: string): Promise<void>;
}

export interface Room {
  /** Bytes of what is to come. */
  required: number;
  /** A copy that stays whatever happens. */
  protectedFile: string;
  /** The download that the room is for: what is here of it doesn't count. */
  currentPartial: string;
}

export const limitIn = async ({ root }: Copies): Promise<number> => (await readSettings(root)).limitGiB * GIB;

/** Removes the copies that were used longest ago until the limit is kept. Downloads count, and stay. */
export async function makeRoom(
  store: Copies,
  { required, protectedFile, currentPartial }: Partial<Room> & Pick<Room, 'required'>,
): Promise<{ used: number; limit: number }> {
  const limit = await limitIn(store);
  if (required > limit) throw tooLarge();
  const entries = (await entriesIn(store.root)).filter(({ key }) => !store.replaced.has(key));
  const parts = (await partsIn(store.root)).filter(({ file }) => file !== currentPartial);
  let used = [...entries, ...parts].reduce((sum, { size }) => sum + size, 0);
  const fits = () => used + required <= limit;
  const isKept = fits() ? () => true : await keptIn(store);
  for (const entry of entries.sort((a, b) => a.mtimeMs - b.mtimeMs)) {
    if (fits()) break;
    if (entry.file === protectedFile || store.isLent(entry.file) || isKept(entry)) continue;
    await remove(store, entry);
    used -= entry.size;
  }
  if (required > 0 && !fits()) throw refusal('Not enough cache space while other media is in use', 507);
  return { used, limit };
}

/** Of media that somebody fetched for a rundown the current version stays; older ones may go. */
async function keptIn(store: Copies): Promise<(entry: Entry) => boolean> {
  const keys = new Set([...Object.values(await readPins(store.root)).flat(), ...store.syncProtection]);
  const versions = new Map<string, string | null>();
  for (const key of keys) versions.set(key, await currentVersion(store, key));
  return ({ key, file }) => versions.has(key) && [null, parse(file).name].includes(versions.get(key)!);
}

async function currentVersion(store: Copies, key: string): Promise<string | null> {
  const metadata = await store.metadataOf(key);
  return metadata && versionedKey(key, metadata.info);
}

async function remove(store: Copies, { file, key }: Entry): Promise<void> {
  await removeFile(file);
  if (parse(file).name === (await currentVersion(store, key))) await store.removeMetadata(key);
}
