import { randomBytes } from 'node:crypto';
import { readdir, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { refuseOnFullDisk } from '../../utils/files/storageRoom.ts';

/** What one account's films may take. A minute that fills the picture has more than a gigabyte. */
const MOST_BYTES = 10 * 1024 ** 3;
const LONGEST_MS = 30 * 24 * 60 * 60 * 1000;
const NAMED = /^torva-(\d+)-/;

/** Says whose film it is. Nobody finds it who wasn't told its name. */
export const keptFilmName = (account: number): string => `torva-${account}-${randomBytes(24).toString('hex')}`;

/**
 * On the hosted service nobody tidies up: films go after a month, and earlier when newer ones of the same account need
 * their room. The latest stays, however large it is. Without room for another one it ends here.
 */
export async function letOldFilmsGo(folder: string): Promise<void> {
  const newerOf = new Map<string, number>();
  for (const { name, size, mtimeMs } of await filmsIn(folder)) {
    const owner = NAMED.exec(name)?.[1] ?? name;
    const newer = newerOf.get(owner) ?? 0;
    newerOf.set(owner, newer + size);
    const hasRoom = newer === 0 || newer + size <= MOST_BYTES;
    if (!hasRoom || Date.now() - mtimeMs > LONGEST_MS) await rm(join(folder, name), { force: true });
  }
  refuseOnFullDisk(folder);
}

/** The latest first. What is still being made is hidden. */
async function filmsIn(folder: string) {
  const films = [];
  for (const name of await readdir(folder)) {
    if (name.startsWith('.')) continue;
    const { size, mtimeMs } = await stat(join(folder, name));
    films.push({ name, size, mtimeMs });
  }
  return films.sort((one, other) => other.mtimeMs - one.mtimeMs);
}
