import { basename } from 'node:path';
import { refusal } from '../../utils/errors.ts';

/** The rundown that an account works on while it names none. */
export const WORKING_RUNDOWN = 'Default';

export const PLAYLIST_NOT_FOUND = 'Playlist not found or access denied';

/** The file name under which a rundown is saved and listed. */
export function savedFileName(filename: string): string {
  const name = plainName(filename);
  return /\.json$/i.test(name) ? name : `${name}.json`;
}

/** The rundown's own name behind a file name. */
export function rundownNameOf(filename: string): string {
  return plainName(filename).replace(/\.json$/i, '');
}

/** How a rundown is listed. */
export const fileOf = (name: string) => `${name}.json`;

const LONGEST_NAME = 1000;

/** Every letter of a name is looked at, and a request has room for millions. */
export function refuseLongName(name: string): void {
  const extension = /\.json$/i.exec(name.slice(-5))?.[0] ?? '';
  if (name.length - extension.length > LONGEST_NAME)
    throw refusal(`The name of a rundown can have at most ${LONGEST_NAME} letters`);
}

export function plainLetters(text: string): string {
  refuseLongName(text);
  return text.replace(/[^A-Za-z0-9._ -]/g, '_');
}

/** The name itself, or else with the first number that nobody has. */
export function firstFree(name: string, isTaken: (name: string) => boolean): string {
  for (let number = 1; ; number += 1) {
    const numbered = number === 1 ? name : `${name} ${number}`;
    if (!isTaken(numbered)) return numbered;
  }
}

function plainName(filename: unknown): string {
  if (typeof filename !== 'string') throw refusal('The file name must be a string');
  refuseLongName(filename);
  return plainLetters(basename(filename));
}
