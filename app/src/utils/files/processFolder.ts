import { mkdtempSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { isRunning } from '../isRunning.ts';

/** A temporary folder that names its process: others see when nobody needs it any more. */
export const openProcessFolder = (name: string): string => mkdtempSync(join(tmpdir(), `${name}-${process.pid}-`));

/** Those of that name whose processes were ended before they could remove them. */
export async function foldersLeft(name: string): Promise<string[]> {
  const named = new RegExp(`^${name}-(\\d+)-`);
  const isLeft = (folder: string) => {
    const [, owner] = named.exec(folder) ?? [];
    return owner !== undefined && !isRunning(Number(owner));
  };
  return (await readdir(tmpdir())).filter(isLeft).map((folder) => join(tmpdir(), folder));
}
