import { createKeptStore } from '../shared/store.ts';

interface Settings {
  fps: number;
  /** Null: the exports folder. */
  folder: string | null;
}

/** They stay for the next film, also in another window. */
export const settings = createKeptStore<Settings>('torva-export-settings', { fps: 25, folder: null });
