import { rmSync } from 'node:fs';
import { createConnection, createServer } from 'node:net';
import path from 'node:path';
import { json } from 'node:stream/consumers';
import Database from 'better-sqlite3';

const HELD = 'SQLITE_BUSY';

/**
 * One process for each folder. The lock is that of a database file: the system lets go of it when its holder ends,
 * whatever way, so nothing stale is ever left. A socket beside it takes the command lines of those that come later.
 */
export async function lockSingleInstance(
  folder: string,
  commandLine: string[],
  onSecond: (commandLine: string[]) => void,
): Promise<boolean> {
  const address = process.platform === 'win32' ? `\\\\.\\pipe\\${path.resolve(folder)}` : path.join(folder, 'instance');
  if (!holdLock(path.join(folder, 'instance.lock'))) {
    await handOver(address, commandLine);
    return false;
  }
  if (process.platform !== 'win32') {
    rmSync(address, { force: true });
    process.once('exit', () => rmSync(address, { force: true }));
  }
  const server = createServer((connection) => {
    json(connection).then(
      (other) => onSecond(other as string[]),
      () => {},
    );
  });
  await new Promise<void>((resolve, reject) => server.once('error', reject).listen(address, resolve));
  server.unref();
  return true;
}

/** Kept open for the life of the process. */
const locks: Database.Database[] = [];

function holdLock(file: string): boolean {
  const lock = new Database(file, { timeout: 0 });
  try {
    lock.exec('BEGIN EXCLUSIVE');
    locks.push(lock);
    return true;
  } catch (error) {
    lock.close();
    if ((error as { code?: string }).code === HELD) return false;
    throw error;
  }
}

/** The first one may be so young that it doesn't listen yet; its windows come up by themselves then. */
function handOver(address: string, commandLine: string[]): Promise<void> {
  return new Promise((resolve) => {
    const connection = createConnection(address);
    connection.once('error', () => resolve()).once('close', () => resolve());
    connection.end(JSON.stringify(commandLine));
  });
}
