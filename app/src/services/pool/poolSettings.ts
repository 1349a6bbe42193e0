/*
 * Keeps the pool's settings in one JSON file. Reading passes stored values through loose
 * conversions, so a missing file gives a pool that is off and lies at the default path, not an
 * error.
 */
import { randomBytes } from 'node:crypto';
import { mkdirSync, readFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { replaceFileSync } from '../../utils/files/onDisk.ts';
import { asText, leadingInteger, recordFromJson } from '../../utils/looseValues.ts';

/** `media-server.json`. */
export interface MediaServerSettings {
  enabled: boolean;
  token: string;
  poolPath: string;
  ownerUserId: number | null;
  ownerTeamId: number | null;
}

/** The pool is off, and has no key, when there is no file that can be read. */
export function readPoolSettings(path: string, defaultPoolPath: string): MediaServerSettings {
  const stored = recordFromJson(textOf(path));
  return {
    enabled: Boolean(stored.enabled),
    token: asText(stored.token),
    poolPath: asText(stored.poolPath) || defaultPoolPath,
    ownerUserId: normalizeOwnerId(stored.ownerUserId),
    ownerTeamId: normalizeOwnerId(stored.ownerTeamId),
  };
}

function textOf(path: string): string {
  try {
    return readFileSync(path, 'utf8');
  } catch {
    return '';
  }
}

export function writePoolSettings(path: string, settings: MediaServerSettings): void {
  // The folder must exist before the file can be put there; `recursive` also accepts one that is
  // there already.
  mkdirSync(dirname(path), { recursive: true });
  replaceFileSync(path, JSON.stringify(settings, null, 2), { secret: true });
}

export function normalizeOwnerId(value: unknown): number | null {
  // 0, negative numbers and NaN all fail the comparison and mean no owner.
  const id = leadingInteger(value);
  return id > 0 ? id : null;
}

/**
 * 24 random bytes make 48 hex characters.
 */
export const generateToken = (): string => randomBytes(24).toString('hex');
