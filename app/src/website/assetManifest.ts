import { readFileSync, statSync } from 'node:fs';
import { messageOf } from '../utils/errors.ts';

type AssetManifest = Record<string, { file: string }>;

const MANIFEST_FILE = new URL('../../web/public/dist/.vite/manifest.json', import.meta.url);

let manifest: AssetManifest = {};
let loaded = false;
let lastModified = 0;

/** Reads the build's manifest again when it changed; a broken one never replaces a good one. */
export function refreshAssetManifest(force = false): void {
  try {
    const modified = statSync(MANIFEST_FILE).mtimeMs;
    if (!force && loaded && modified === lastModified) return;
    const read = JSON.parse(readFileSync(MANIFEST_FILE, 'utf8')) as AssetManifest;
    if (Object.keys(read).length === 0) throw new Error('manifest contains no entries');
    manifest = read;
    lastModified = modified;
    loaded = true;
    console.log('[Server] Asset manifest loaded');
  } catch (error) {
    if (loaded) {
      console.warn(`[Server] Asset manifest not refreshed, the previous one stays in use: ${messageOf(error)}`);
      return;
    }
    console.warn(`[Server] Asset manifest failed to load: ${messageOf(error)}`);
    console.warn('[Server] Build the site\'s assets with "npm run build"');
  }
}

/** The public path of a site asset for the page templates; empty when there is none. */
export function getAssetPath(entryName: string): string {
  refreshAssetManifest();
  if (!loaded) {
    console.warn('[Server] Asset manifest is empty');
    return '';
  }
  const asset = manifest[entryName];
  if (asset) return `/dist/${asset.file}`;
  console.warn(`[Server] Asset manifest has no entry "${entryName}"`);
  return '';
}

/** What `getAssetPath` knows; nothing while the site isn't built. */
export const assetNames = (): string[] => Object.keys(manifest);
