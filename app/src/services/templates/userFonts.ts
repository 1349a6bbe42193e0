/*
 * Stores, lists and deletes the font files of one folder. The folder is the only record: each call
 * reads it again, and the name shown to operators is worked out from the file name rather than
 * saved. Saving gives back an entry of the same form as listing, and deleting starts from that
 * listing.
 */
import { mkdir, rm } from 'node:fs/promises';
import { basename, extname, join } from 'node:path';
import { refusal } from '../../utils/errors.ts';
import { plainFileName } from '../../utils/files/fileNames.ts';
import { entriesOf } from '../../utils/files/filesBelow.ts';
import { replaceFile } from '../../utils/files/onDisk.ts';

export interface FontEntry {
  /** What operators call the font. */
  name: string;
  filename: string;
}

const FONT_EXTENSIONS = ['.ttf', '.otf', '.woff', '.woff2'];
const isFont = (filename: string) => FONT_EXTENSIONS.includes(extname(filename).toLowerCase());

export async function saveFont(folder: string, filename: string, data: Buffer): Promise<FontEntry> {
  if (!isFont(filename)) {
    throw refusal('Invalid font format. Allowed: TTF, OTF, WOFF, WOFF2');
  }
  const extension = extname(filename);
  // The extension is set aside while the stem is cleaned and then put back as it was, so `isFont`
  // still recognises the stored file and `listFonts` shows it.
  const stored = `${plainFileName(basename(filename, extension), 'A-Za-z0-9._-')}${extension}`;
  await mkdir(folder, { recursive: true });
  await replaceFile(join(folder, stored), data);
  return entryOf(stored);
}

export async function listFonts(folder: string): Promise<FontEntry[]> {
  const files = entriesOf(folder).filter((entry) => entry.isFile() && isFont(entry.name));
  return files.map(({ name }) => entryOf(name));
}

/** Two files can have one name, such as "Inter.ttf" and "Inter.woff2": then the file name tells which. */
export async function deleteFont(folder: string, { name, filename }: Partial<FontEntry>): Promise<void> {
  const named = (await listFonts(folder)).filter((entry) => entry.name === name);
  // Without a file name the first font of that name goes. The path removed below comes from the
  // listing, not from the request, so only a listed font can be deleted.
  const font = filename ? named.find((entry) => entry.filename === filename) : named[0];
  if (!font) throw refusal('Font not found', 404);
  await rm(join(folder, font.filename));
}

function entryOf(filename: string): FontEntry {
  const stem = basename(filename, extname(filename).toLowerCase());
  // "open-sans_bold.woff2" becomes "Open Sans Bold".
  return { name: stem.replace(/[-_]/g, ' ').replace(/\b\w/g, (letter) => letter.toUpperCase()), filename };
}
