import { appendFileSync, statSync, truncateSync } from 'node:fs';
import { appendFile, truncate } from 'node:fs/promises';
import { join } from 'node:path';
import { inspect } from 'node:util';
import { config } from '../config/index.ts';
import { codeOf } from '../utils/errors.ts';

type Level = 'INFO' | 'WARN' | 'ERROR';

export const MAIN_LOG_MAX_BYTES = 8 * 1024 * 1024;

const file = join(config.paths.data, 'desktop-main.log');
const mainLogWriteQueue: string[] = [];
let mainLogBytes = 0;
let writing = false;

const bytesOf = (path: string) => statSync(path, { throwIfNoEntry: false })?.size ?? 0;

/** Counts what the log holds from earlier runs, and empties it when that is too much. */
export function capMainLog(): void {
  try {
    mainLogBytes = bytesOf(file);
    if (mainLogBytes <= MAIN_LOG_MAX_BYTES) return;
    truncateSync(file);
    mainLogBytes = 0;
  } catch {
    // the desktop starts without its log
  }
}

export function logMainInfo(message: string, details?: unknown): void {
  console.log(message);
  appendMainLog('INFO', message, details);
}

export function logMainWarn(message: string, details?: unknown): void {
  console.warn(message);
  appendMainLog('WARN', message, details);
}

export function logMainError(message: string, details?: unknown): void {
  console.error(message);
  appendMainLog('ERROR', message, details);
}

/** Never waits for the disk, never fails. */
export function appendMainLog(level: Level, message: string, details?: unknown): void {
  const told = details === undefined || details === null ? '' : ` ${asJson(details)}`;
  mainLogWriteQueue.push(`[${new Date().toISOString()}] [${level}] ${message}${told}\n`);
  if (!writing) void writeQueue();
}

/** For the last words of a process that ends now. */
export function flushMainLog(): void {
  try {
    const firstArrived = writing && bytesOf(file) > mainLogBytes;
    appendFileSync(file, mainLogWriteQueue.slice(firstArrived ? 1 : 0).join(''));
  } catch {
    // nobody is left to tell
  }
}

async function writeQueue(): Promise<void> {
  writing = true;
  for (; mainLogWriteQueue[0] !== undefined; mainLogWriteQueue.shift()) {
    await write(mainLogWriteQueue[0]).catch(() => {}); // the line is lost, the system goes on
  }
  writing = false;
}

async function write(line: string): Promise<void> {
  const size = Buffer.byteLength(line);
  if (mainLogBytes + size > MAIN_LOG_MAX_BYTES) await empty();
  await appendFile(file, line);
  mainLogBytes += size;
}

async function empty(): Promise<void> {
  await truncate(file).catch((error) => {
    if (codeOf(error) !== 'ENOENT') throw error;
  });
  mainLogBytes = 0;
}

function asJson(details: unknown): string {
  try {
    return JSON.stringify(details);
  } catch {
    return JSON.stringify(inspect(details, { breakLength: Number.POSITIVE_INFINITY }));
  }
}
