/*
 * Reads and writes the cache's two JSON files, the settings and the pins, in its root folder. Both
 * are checked on reading: a missing file gives defaults or no pins, while content of the wrong
 * shape throws. Values from a caller pass through checkSettings first, which applies the same
 * limit check as reading does.
 */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { CopySettings } from '../../../shared/mediaCopies.ts';
import { codeOf, refusal } from '../../utils/errors.ts';
import { replaceFile } from '../../utils/files/onDisk.ts';
import { isRecord, recordOf } from '../../utils/looseValues.ts';
import { isKey } from './versions.ts';

/** Who keeps which media from being cleared: keys of media by their owner. */
export type Pins = Record<string, string[]>;

const DEFAULTS: CopySettings = { limitGiB: 8, vpnMode: false };

/**
 * Nothing is converted: the string "8" fails at Number.isInteger, as do 8.5 and NaN.
 */
const isLimit = (value: unknown): value is number =>
  Number.isInteger(value) && Number(value) >= 1 && Number(value) <= 1000;

export async function readSettings(root: string): Promise<CopySettings> {
  const stored = await readJson(join(root, 'settings.json'));
  if (stored === undefined) return DEFAULTS;
  const { limitGiB, vpnMode } = recordOf(stored);
  if (!isLimit(limitGiB)) throw new Error('Invalid cache limit');
  // Only a stored true turns VPN mode on; a missing or odd value counts as off, whereas a bad
  // limit throws.
  return { limitGiB, vpnMode: vpnMode === true };
}

/** Without a VPN mode the stored one stays. */
export function checkSettings(limitGiB: unknown, vpnMode: unknown): { limitGiB: number; vpnMode: boolean | undefined } {
  if (!isLimit(limitGiB)) throw refusal('Cache limit must be a whole number between 1 and 1000 GiB');
  if (vpnMode !== undefined && typeof vpnMode !== 'boolean') throw refusal('VPN mode must be a boolean');
  return { limitGiB, vpnMode };
}

export const writeSettings = (root: string, settings: CopySettings): Promise<void> =>
  writeJson(join(root, 'settings.json'), settings);

/**
 * When clearing needs the pins, an error here ends it before a copy is removed, so unreadable pins
 * never count as none.
 */
export async function readPins(root: string): Promise<Pins> {
  const stored = await readJson(join(root, 'pinned.json'));
  if (stored === undefined) return {};
  const isPinList = (keys: unknown) => Array.isArray(keys) && keys.every(isKey);
  if (isRecord(stored) && Object.values(stored).every(isPinList)) return stored as Pins;
  throw new Error('Invalid local media pin data');
}

export const writePins = (root: string, pins: Pins): Promise<void> => writeJson(join(root, 'pinned.json'), pins);

export const writeJson = (path: string, value: object): Promise<void> =>
  replaceFile(path, JSON.stringify(value), { secret: true });

/** Nothing for a file that isn't there. */
export async function readJson(path: string): Promise<unknown> {
  // JSON never parses to undefined, so that result can only mean a missing file. Damaged JSON
  // throws like other read errors.
  try {
    return JSON.parse(await readFile(path, 'utf8'));
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return undefined;
    throw error;
  }
}
