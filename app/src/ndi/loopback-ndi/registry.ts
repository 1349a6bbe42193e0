import { readdirSync, readFileSync, rmSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { tmpdir, userInfo } from 'node:os';
import { join } from 'node:path';
import type { NdiSource } from '../../../shared/outputs.ts';
import { replaceFile } from '../../utils/files/onDisk.ts';
import { isRunning } from '../../utils/isRunning.ts';

interface Entry extends Required<NdiSource> {
  pid: number;
}

/** Every source of this user has one small file here. Tests give themselves a folder of their own. */
const folder = () => process.env.TORVA_NDI_LOOPBACK_DIR ?? join(tmpdir(), `torva-ndi-${userInfo().username}`);

/** Makes a source known and gives what takes it back. */
export async function register(name: string, port: number): Promise<() => void> {
  await mkdir(folder(), { recursive: true, mode: 0o700 });
  const path = join(folder(), `${port}.json`);
  const entry: Entry = { name, urlAddress: `127.0.0.1:${port}`, pid: process.pid };
  await replaceFile(path, JSON.stringify(entry), { secret: true });
  return () => rmSync(path, { force: true });
}

/** The sources whose process runs; what a crashed one left behind is removed. */
export function sources(): Required<NdiSource>[] {
  return fileNames().flatMap((file) => {
    const path = join(folder(), file);
    const entry = read(path);
    if (!entry) return [];
    if (isRunning(entry.pid)) return [{ name: entry.name, urlAddress: entry.urlAddress }];
    rmSync(path, { force: true });
    return [];
  });
}

function fileNames(): string[] {
  try {
    return readdirSync(folder()).filter((file) => file.endsWith('.json'));
  } catch {
    return [];
  }
}

function read(path: string): Entry | null {
  try {
    return JSON.parse(readFileSync(path, 'utf8')) as Entry;
  } catch {
    return null;
  }
}
