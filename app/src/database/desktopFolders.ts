/*
 * Makes the working folders and copies the shipped defaults into them, walking each source tree
 * recursively. A shipped file replaces its copy when the sizes differ or the shipped one is newer,
 * while the config is copied only if none is there. Files that exist only in the destination stay.
 */
import { copyFileSync, existsSync, mkdirSync, readdirSync, statSync } from 'node:fs';
import { join } from 'node:path';
import type { Config } from '../config/index.ts';

/** Makes the operator's working folders and brings the application's defaults into them, newer versions included. */
export function initializeDesktopDirectories(paths: Config['paths']): void {
  const { templates, userTemplates, projects, exports, fonts, logos, resources, functions } = paths;
  for (const folder of [templates, userTemplates, projects, exports, fonts, logos, resources, functions]) {
    mkdirSync(folder, { recursive: true });
  }
  console.log('[Database] Initializing local desktop directories and copying default assets...');
  copyFolderRecursive(paths.appSourceTemplates, templates);
  copyFolderRecursive(paths.appSourceLogos, logos);
  copyFolderRecursive(paths.appSourceFonts, fonts);
  copyFolderRecursive(paths.appSourceResources, resources);
  copyFolderRecursive(paths.appSourceFunctions, functions);
  copyFileIfMissing(paths.appSourceConfig, paths.config);
}

function copyFolderRecursive(source: string, destination: string): void {
  // A source that is its own destination has nothing to copy, and one that doesn't exist is
  // skipped without an error.
  if (source === destination || !existsSync(source)) return;
  mkdirSync(destination, { recursive: true });
  for (const entry of readdirSync(source, { withFileTypes: true })) {
    const from = join(source, entry.name);
    const to = join(destination, entry.name);
    if (entry.isDirectory()) copyFolderRecursive(from, to);
    else if (shouldCopyFile(from, to)) copyFileSync(from, to);
  }
}

function shouldCopyFile(source: string, destination: string): boolean {
  try {
    const shipped = statSync(source);
    const copy = statSync(destination);
    // Any difference in size is enough, so a default edited to another length is replaced on the
    // next run.
    return shipped.size !== copy.size || shipped.mtimeMs > copy.mtimeMs;
  } catch {
    // statSync throws for a copy that isn't there yet.
    return true;
  }
}

function copyFileIfMissing(source: string, destination: string): void {
  if (existsSync(source) && !existsSync(destination)) copyFileSync(source, destination);
}
