import { useSyncExternalStore } from 'react';
import { readKept, writeKept } from './kept.ts';

export interface Store<State> {
  get(): State;
  set(patch: Partial<State>): void;
  subscribe(listener: () => void): () => void;
  /** What `select` gives, in a component; it must give the same object for the same state. */
  use<Part>(select: (state: State) => Part): Part;
}

export function createStore<State extends object>(initial: State): Store<State> {
  let state = initial;
  const listeners = new Set<() => void>();
  const subscribe = (listener: () => void) => {
    listeners.add(listener);
    return () => void listeners.delete(listener);
  };
  return {
    get: () => state,
    set(patch) {
      state = { ...state, ...patch };
      for (const listener of listeners) listener();
    },
    subscribe,
    use: (select) => useSyncExternalStore(subscribe, () => select(state)),
  };
}

/** A store that outlasts the page. */
export function createKeptStore<State extends object>(name: string, initial: State): Store<State> {
  const store = createStore<State>({ ...initial, ...readKept<Partial<State>>(name) });
  store.subscribe(() => writeKept(name, store.get()));
  return store;
}
