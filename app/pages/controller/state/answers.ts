import { createStore } from '../../shared/store.ts';

/** What keys have answered since it was last spoken, for whoever doesn't see them change. */
export const answers = createStore<{ given: readonly string[] }>({ given: [] });

export const answer = (words: string) => answers.set({ given: [...answers.get().given, words] });
