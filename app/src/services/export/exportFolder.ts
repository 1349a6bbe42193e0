import { rmSync, writeFileSync } from 'node:fs';
import { readFile, rm } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { foldersLeft, openProcessFolder } from '../../utils/files/processFolder.ts';
import { isHalfFilm } from './filmFile.ts';

const PICTURES = 'torva-frames';
/** Names the half film, which lies where the whole one will. */
const NOTE = 'film.txt';

/** Where the pictures of this process's film lie, as long as it runs. */
export function openExportFolder(halfFilm: string): string {
  const folder = openProcessFolder(PICTURES);
  process.once('exit', () => rmSync(folder, { recursive: true, force: true }));
  writeFileSync(join(folder, NOTE), halfFilm);
  return folder;
}

/** Removes what killed exports left. */
export async function removeLeftExports(): Promise<void> {
  await Promise.allSettled((await foldersLeft(PICTURES)).map(removeExport));
}

/** Others may write into the temporary folder too: only what is named like a half film goes by what stands there. */
async function removeExport(folder: string): Promise<void> {
  const halfFilm = await readFile(join(folder, NOTE), 'utf8').catch(() => '');
  if (isHalfFilm(basename(halfFilm))) await rm(halfFilm, { force: true });
  await rm(folder, { recursive: true, force: true });
}
