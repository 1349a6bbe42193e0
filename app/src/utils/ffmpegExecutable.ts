import { accessSync, constants, statSync } from 'node:fs';
import { delimiter, join } from 'node:path';

const PACKED_ARCHIVE = /([\\/][^\\/]+\.asar)(?=[\\/])/i;

/** From inside a packed archive no program starts: gives the path in the unpacked copy beside it, where there is one. */
export function resolveUnpackedPath(path: string): string {
  const unpacked = path.replace(PACKED_ARCHIVE, '$1.unpacked');
  return unpacked !== path && isFile(unpacked) ? unpacked : path;
}

function isFile(path: string): boolean {
  return statSync(path, { throwIfNoEntry: false })?.isFile() ?? false;
}

function findOnPath(name: string): string | undefined {
  const folders = (process.env.PATH ?? '').split(delimiter).filter(Boolean);
  return folders.map((folder) => join(folder, name)).find(isExecutable);
}

function isExecutable(path: string): boolean {
  try {
    accessSync(path, constants.X_OK);
    return isFile(path);
  } catch {
    return false;
  }
}

const found = findOnPath(process.platform === 'win32' ? 'ffmpeg.exe' : 'ffmpeg');

/** The ffmpeg program that every media module starts, or undefined where none is installed. */
export const ffmpegExecutable = found && resolveUnpackedPath(found);
