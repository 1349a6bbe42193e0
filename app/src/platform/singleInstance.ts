import { existsSync, rmSync } from 'node:fs';
import { createConnection, createServer } from 'node:net';
import path from 'node:path';
import { json } from 'node:stream/consumers';
import Database from 'better-sqlite3';
import { codeOf } from '../utils/errors.ts';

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
  const address = addressIn(folder);
  const lock = takeLock(folder);
  if (!lock) {
    await handOver(address, commandLine);
    return false;
  }
  if (process.platform !== 'win32') rmSync(address, { force: true });
  // also while a dead disk keeps what is left of this process
  process.once('exit', () => {
    if (process.platform !== 'win32') rmSync(address, { force: true });
    lock.close();
  });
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

/** Brings the window of the one that runs already to the front; false when there is none. */
export async function callForward(folder: string, commandLine: string[]): Promise<boolean> {
  const lock = existsSync(folder) && takeLock(folder);
  if (lock) lock.close();
  else if (lock === null) await handOver(addressIn(folder), commandLine);
  return lock === null;
}

const addressIn = (folder: string) =>
  process.platform === 'win32' ? `\\\\.\\pipe\\${path.resolve(folder)}` : path.join(folder, 'instance');

/** Nothing when another process has it. */
function takeLock(folder: string): Database.Database | null {
  const lock = new Database(path.join(folder, 'instance.lock'), { timeout: 0 });
  try {
    return lock.exec('BEGIN EXCLUSIVE');
  } catch (error) {
    lock.close();
    if (codeOf(error) === HELD) return null;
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
