import type { MediaClip, MediaType } from '../../../shared/media.ts';
import type { Entry, Known } from './catalogNames.ts';
import { fileKey, nameAtSource } from './files.ts';

export interface Wanted {
  /** Typed words; they are looked for in all folders. */
  text: string;
  type: MediaType | null;
  /** The folder that is open, with `/`; empty at the top; null: whatever folder files are in. */
  folder: string | null;
  /** Only what was hidden, else only what wasn't. */
  isHidden?: boolean;
}

export interface Shelf {
  /** `count` files lie in it and below; `files` has at least the first of them. */
  folders: readonly { name: string; path: string; count: number; files: readonly MediaClip[] }[];
  files: readonly (MediaClip & { entry?: Entry })[];
}

/**
 * What lies open in the media browser. Folders of the same name are one, from whatever source; `empty` are such that may
 * have no files.
 */
export function shelfOf(
  all: readonly MediaClip[],
  { text, type, folder, isHidden = false }: Wanted,
  known: Known = {},
  empty: readonly string[] = [],
): Shelf {
  const ofType = all.filter(
    (file) => (!type || file.type === type) && (known[fileKey(file)]?.source === 'hidden') === isHidden,
  );
  const words = text.toLowerCase().split(/\s+/).filter(Boolean);
  if (words.length) return { folders: [], files: ofType.filter((file) => hasWords(file, known, words)) };
  if (isHidden || folder === null) return { folders: [], files: ofType };
  const folders = new Map<string, MediaClip[]>();
  const files: MediaClip[] = [];
  const top = folder ? `${folder}/` : '';
  const folderIn = (place: string) => {
    const name = place.slice(top.length).split('/')[0]!;
    if (!folders.has(name)) folders.set(name, []);
    return folders.get(name)!;
  };
  for (const file of ofType) {
    const place = file.virtualFolder ?? '';
    if (place === folder) files.push(file);
    else if (place.startsWith(top)) folderIn(place).push(file);
  }
  if (!type) for (const place of empty) if (place !== folder && place.startsWith(top)) folderIn(place);
  const tiles = [...folders].map(([name, list]) => ({ name, path: top + name, count: list.length, files: list }));
  return { folders: tiles, files };
}

/** What people call a file: the name that it was given, else the file's own. */
export function nameOfFile(file: MediaClip, known: Known): string {
  const own = nameAtSource(file);
  const given = known[fileKey(file)]?.name;
  return given && given !== own.replace(/\.[^.]*$/, '') ? given : own;
}

function hasWords(file: MediaClip, known: Known, words: readonly string[]): boolean {
  const { virtualFolder = '', connectionName } = file;
  const item = known[fileKey(file)];
  const tags = item?.tags.map((tag) => `#${tag}`).join(' ') ?? '';
  const about = `${nameAtSource(file)} ${item?.name ?? ''} ${virtualFolder} ${connectionName} ${tags}`.toLowerCase();
  return words.every((word) => about.includes(word));
}
