import { existsSync, rmSync } from 'node:fs';
import { createConnection, createServer } from 'node:net';
import path from 'node:path';
import { text } from 'node:stream/consumers';
import { setTimeout as pause } from 'node:timers/promises';
import Database from 'better-sqlite3';
import { codeOf } from '../utils/errors.ts';
import { parseJson } from '../utils/looseValues.ts';

const HELD = 'SQLITE_BUSY';
const TAKEN = 'taken';
const LOOK_MS = 100;
/** Whoever ends has ended by then. */
const LONGEST_END_MS = 15_000;

/**
 * One process for each folder. The lock is that of a database file: the system lets go of it when its holder ends,
 * whatever way, so nothing stale is ever left. A socket beside it takes the command lines of those that come later, unless
 * `takeSecond` says that this one is ending.
 */
export async function lockSingleInstance(
  folder: string,
  commandLine: string[],
  takeSecond: (commandLine: string[]) => boolean,
): Promise<boolean> {
  const address = addressIn(folder);
  const lock = await lockOrHandOver(folder, commandLine);
  if (!lock) return false;
  if (process.platform !== 'win32') rmSync(address, { force: true });
  const server = createServer({ allowHalfOpen: true }, (connection) => {
    let words = '';
    connection.on('error', () => connection.destroy()).setEncoding('utf8');
    connection.on('data', (piece) => (words += piece));
    connection.once('end', () => connection.end(takeSecond(parseJson(words, []) as string[]) ? TAKEN : ''));
  });
  // also while a dead disk keeps what is left of this process
  process.once('exit', () => {
    server.close(); // removes its socket, which would be that of the next one later
    lock.close();
  });
  await new Promise<void>((resolve, reject) => server.once('error', reject).listen(address, resolve));
  server.unref();
  return true;
}

/** Brings the window of the one that runs already to the front; false when there is none. */
export async function callForward(folder: string, commandLine: string[]): Promise<boolean> {
  const lock = existsSync(folder) && (await lockOrHandOver(folder, commandLine));
  if (lock) lock.close();
  return lock === null;
}

/** Nothing when another process has it, and has taken the command line. One that is ending is waited for. */
async function lockOrHandOver(folder: string, commandLine: string[]): Promise<Database.Database | null> {
  for (const until = performance.now() + LONGEST_END_MS; ; await pause(LOOK_MS)) {
    const lock = takeLock(folder);
    if (lock || (await handOver(addressIn(folder), commandLine)) || performance.now() > until) return lock;
  }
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

/** Whether it was taken. The first one may be so young that it doesn't listen yet. */
async function handOver(address: string, commandLine: string[]): Promise<boolean> {
  const connection = createConnection(address);
  connection.end(JSON.stringify(commandLine));
  return (await text(connection).catch(() => '')) === TAKEN;
}
