import type { MediaClip, MediaType } from '../../../shared/media.ts';
import { fileName } from './clip.ts';

export interface Wanted {
  /** Typed words; they are looked for in all folders. */
  text: string;
  type: MediaType | null;
  /** The folder that is open, with `/`; empty at the top. */
  folder: string;
}

export interface Shelf {
  folders: { name: string; path: string; files: MediaClip[] }[];
  files: MediaClip[];
}

/** What lies open in the media browser. Folders of the same name are one, from whatever source. */
export function shelfOf(all: readonly MediaClip[], { text, type, folder }: Wanted): Shelf {
  const ofType = type ? all.filter((file) => file.type === type) : all;
  const words = text.toLowerCase().split(/\s+/).filter(Boolean);
  if (words.length) return { folders: [], files: ofType.filter((file) => hasWords(file, words)) };
  const folders = new Map<string, MediaClip[]>();
  const files: MediaClip[] = [];
  const top = folder ? `${folder}/` : '';
  for (const file of ofType) {
    const place = file.virtualFolder ?? '';
    if (place === folder) files.push(file);
    else if (place.startsWith(top)) {
      const name = place.slice(top.length).split('/')[0]!;
      if (folders.has(name)) folders.get(name)!.push(file);
      else folders.set(name, [file]);
    }
  }
  return { folders: [...folders].map(([name, list]) => ({ name, path: top + name, files: list })), files };
}

function hasWords({ path, virtualFolder = '', connectionName }: MediaClip, words: readonly string[]): boolean {
  const about = `${fileName(path)} ${virtualFolder} ${connectionName}`.toLowerCase();
  return words.every((word) => about.includes(word));
}
