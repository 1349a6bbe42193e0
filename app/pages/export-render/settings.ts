import { createStore } from '../shared/store.ts';

interface Settings {
  fps: number;
  /** Null: the exports folder. */
  folder: string | null;
}

const KEPT = 'torva-export-settings';

/** They stay for the next film, also in another window. */
export const settings = createStore<Settings>({
  fps: 25,
  folder: null,
  ...JSON.parse(localStorage.getItem(KEPT) ?? '{}'),
});

settings.subscribe(() => localStorage.setItem(KEPT, JSON.stringify(settings.get())));
