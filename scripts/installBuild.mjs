import { createHash } from 'node:crypto';
import { existsSync } from 'node:fs';
import { mkdir, readdir, readFile, rename, rm, writeFile } from 'node:fs/promises';
import { dirname, join, relative } from 'node:path';

/** What a hosted server's users may change in place; everything else is code and always replaced. */
const ALSO_DATA = /^app[\\/](Templates|Resources|Logos|Fonts|Functions|config)[\\/]/;

const digest = async (path) =>
  createHash('sha256')
    .update(await readFile(path))
    .digest('hex');

async function filesBelow(folder) {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true });
  return entries.filter((entry) => entry.isFile()).map((entry) => relative(folder, join(entry.parentPath, entry.name)));
}

/** Moves a finished build into place, removes what the last build made and this one doesn't, touches nothing else. */
export async function installBuild(fresh, dist) {
  const record = join(dist, '.built.json');
  const before = existsSync(record) ? JSON.parse(await readFile(record, 'utf8')) : {};
  const isOwn = async (path) =>
    !ALSO_DATA.test(path) || !existsSync(join(dist, path)) || (await digest(join(dist, path))) === before[path];

  const built = {};
  for (const path of await filesBelow(fresh)) {
    built[path] = await digest(join(fresh, path));
    if (!(await isOwn(path))) continue;
    await mkdir(dirname(join(dist, path)), { recursive: true });
    await rename(join(fresh, path), join(dist, path));
  }
  for (const path of Object.keys(before).filter((path) => !(path in built))) {
    if (await isOwn(path)) await rm(join(dist, path), { force: true });
  }
  await writeFile(record, JSON.stringify(built));
}
