/*
 * Finds a browser's program by listing the places where it may be, in order of preference, and
 * taking the first that is an executable file. Which places are listed depends on the platform.
 */
import { accessSync, constants } from 'node:fs';
import path from 'node:path';
import { isFile } from '../../utils/files/onDisk.ts';

const NAMES = [
  'chromium',
  'chromium-browser',
  'google-chrome',
  'google-chrome-stable',
  'microsoft-edge',
  'brave-browser',
];

const MAC_APPS = ['Chromium', 'Google Chrome', 'Microsoft Edge', 'Brave Browser'];
const WINDOWS_PROGRAMS = [
  'Google\\Chrome\\Application\\chrome.exe',
  'Microsoft\\Edge\\Application\\msedge.exe',
  'BraveSoftware\\Brave-Browser\\Application\\brave.exe',
  'Chromium\\Application\\chrome.exe',
];

/** The browser that TORVA_BROWSER names; where that is none, the first one of the Chromium family that is installed. */
export function findBrowser(): string | undefined {
  // A named path that can't be executed is passed over without a word, and the search goes on.
  return [process.env.TORVA_BROWSER ?? '', ...candidates()].find(isExecutable);
}

function candidates(): string[] {
  const { env } = process;
  const onPath = (env.PATH ?? '').split(path.delimiter).filter(Boolean);
  // Folders count before names: with a PATH of `/a:/b`, `/a/brave-browser` comes before
  // `/b/chromium`.
  const named = onPath.flatMap((folder) => NAMES.map((name) => path.join(folder, name)));
  if (process.platform === 'darwin') {
    const apps = ['/Applications', path.join(env.HOME ?? '', 'Applications')];
    return [...named, ...apps.flatMap((folder) => MAC_APPS.map((app) => `${folder}/${app}.app/Contents/MacOS/${app}`))];
  }
  if (process.platform === 'win32') {
    // `path.join` throws on undefined, so variables that are not set are left out.
    const roots = [env.PROGRAMFILES, env['PROGRAMFILES(X86)'], env.LOCALAPPDATA].filter((root) => root !== undefined);
    return roots.flatMap((root) => WINDOWS_PROGRAMS.map((program) => path.join(root, program)));
  }
  return named;
}

function isExecutable(file: string): boolean {
  try {
    // Throws when access is refused or the file is missing, which the `catch` turns into a no.
    accessSync(file, constants.X_OK);
    return isFile(file); // folders can be executable too
  } catch {
    return false;
  }
}
