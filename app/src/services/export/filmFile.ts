import { randomBytes } from 'node:crypto';
import { rmSync } from 'node:fs';
import { mkdir, writeFile } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { ServiceError, toldOf } from '../../utils/errors.ts';

const LONGEST_CHARACTERS = 120;
/** File systems take 255, and an extension and a number follow. */
const LONGEST_BYTES = 236;
/** Windows takes these for devices, whatever extension follows: the film would be gone. */
const DEVICE = /^(con|prn|aux|nul|(com|lpt)[0-9¹²³])[ .]*(\.|$)/i;

/** What a film may be called in any file system. */
export function filmName(baseName = ''): string {
  const plain = baseName
    .replace(/[<>:"/\\|?*]|[^ -\u{10ffff}]/gu, '_')
    .replace(/[. ]+$/, '')
    .trim()
    .replace(DEVICE, '_$&')
    .replace(/^\./, '_'); // hidden, as far as people and browsers go
  const characters = [...plain].slice(0, LONGEST_CHARACTERS);
  while (Buffer.byteLength(characters.join('')) > LONGEST_BYTES) characters.pop();
  return characters.join('') || 'torva';
}

/** The name under which a film grows in its folder: nobody sees it there. */
export const halfFilmName = (extension: string) => `.torva-film-${randomBytes(8).toString('hex')}.${extension}`;
export const isHalfFilm = (name: string) => /^\.torva-film-[0-9a-f]{16}\.(mov|mp4)$/.test(name);

/**
 * Begins a half film, so that a folder that can't be written is known before the first picture. What is still half when
 * the process ends goes with it.
 */
export async function openHalfFilm(path: string): Promise<void> {
  try {
    await mkdir(resolve(path, '..'), { recursive: true });
    await writeFile(path, '', { flag: 'wx' });
    process.once('exit', () => rmSync(path, { force: true }));
  } catch (error) {
    throw new ServiceError(`The film can't be saved in its folder: ${toldOf(error)}`, { cause: error });
  }
}

export const framePath = (folder: string, index: number) => join(folder, `frame_${String(index).padStart(6, '0')}.png`);
