import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { readdir, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { isRunning } from '../../utils/isRunning.ts';
import { isHalfFilm } from './filmFile.ts';

const NAMED = /^torva-frames-(\d+)-/;
/** Names the half film, which lies where the whole one will. */
const NOTE = 'film.txt';

/** Where the pictures of this process's film lie, as long as it runs. */
export function openExportFolder(halfFilm: string): string {
  const folder = mkdtempSync(join(tmpdir(), `torva-frames-${process.pid}-`));
  process.once('exit', () => rmSync(folder, { recursive: true, force: true }));
  writeFileSync(join(folder, NOTE), halfFilm);
  return folder;
}

/** Removes what killed exports left. */
export async function removeLeftovers(): Promise<void> {
  const found = await readdir(tmpdir());
  const left = found.filter((name) => NAMED.test(name) && !isRunning(Number(NAMED.exec(name)![1])));
  await Promise.allSettled(left.map((name) => removeExport(join(tmpdir(), name))));
}

/** Others may write into the temporary folder too: only what is named like a half film goes by what stands there. */
async function removeExport(folder: string): Promise<void> {
  const halfFilm = await readFile(join(folder, NOTE), 'utf8').catch(() => '');
  if (isHalfFilm(basename(halfFilm))) await rm(halfFilm, { force: true });
  await rm(folder, { recursive: true, force: true });
}
