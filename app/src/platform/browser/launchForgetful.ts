import { existsSync, rmSync } from 'node:fs';
import { mkdtemp, readdir, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { Browser } from './Browser.ts';

const MEMORY = existsSync('/dev/shm') ? '/dev/shm' : tmpdir();
const inUse = new Set<string>();
const GONE = { recursive: true, force: true, maxRetries: 5 };

/**
 * A browser that nobody sees and that remembers nothing: its profile lies in memory, where the system has such a
 * folder, and goes with it. What a killed run of the same desktop left behind goes first.
 */
export async function launchForgetful(desktop: string, switches: string[]): Promise<Browser> {
  const prefix = `torva-${desktop}-`;
  const found = (await readdir(MEMORY)).filter((folder) => folder.startsWith(prefix));
  const left = found.map((folder) => path.join(MEMORY, folder)).filter((folder) => !inUse.has(folder));
  await Promise.all(left.map((folder) => rm(folder, GONE)));

  const profile = await mkdtemp(path.join(MEMORY, prefix));
  inUse.add(profile);
  const browser = await Browser.launch({ profile, headless: true, switches });
  const lastAct = () => {
    browser.kill();
    rmSync(profile, GONE);
  };
  process.on('exit', lastAct);
  browser.once('exit', () => {
    rm(profile, GONE).then(
      () => process.off('exit', lastAct),
      () => {}, // then it is done at the end
    );
  });
  return browser;
}
