// The website by itself: accounts, contact messages and a database of its own, and none of the graphics server.
import { execFileSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { messageOf } from '../src/utils/errors.ts';
import type { SiteSettings } from './site.ts';

const settings = readSettings();
if (settings.isProduction) buildAssets();
// What it shows is read when it loads, so it comes after the build.
const { startSite } = await import('./site.ts');
await startSite(settings);

function readSettings(): SiteSettings {
  const { JWT_SECRET, ADMIN_EMAIL, ADMIN_PASSWORD, PORT, NODE_ENV } = process.env;
  const required = { JWT_SECRET, ADMIN_EMAIL, ADMIN_PASSWORD };
  const missing = Object.entries(required).flatMap(([name, value]) => (value ? [] : name));
  if (missing.length > 0) {
    console.error(`[Server] The website doesn't start without ${missing.join(', ')}. Set them in its environment.`);
    process.exit(1);
  }
  return {
    port: Number(PORT || 9156),
    secret: JWT_SECRET!,
    administrator: { email: ADMIN_EMAIL!, password: ADMIN_PASSWORD! },
    isProduction: NODE_ENV === 'production',
  };
}

/** A build that was brought here without what it is made from stays as it is. */
function buildAssets(): void {
  const folders = ['../..', '../../..'].map((up) => join(import.meta.dirname, up));
  const project = folders.find((folder) => existsSync(join(folder, 'scripts/build.mjs')));
  if (!project) return;
  try {
    for (const script of ['scripts/install.mjs', 'scripts/build.mjs']) {
      execFileSync(process.execPath, [script], { cwd: project, stdio: 'inherit' });
    }
  } catch (error) {
    console.error('[Server] Failed to install dependencies or build assets:', messageOf(error));
    process.exit(1);
  }
}
