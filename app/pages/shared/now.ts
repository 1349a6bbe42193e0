import { useSyncExternalStore } from 'react';

const STEP_MS = 200;
const listeners = new Set<() => void>();
let timer: ReturnType<typeof setInterval> | undefined;

function subscribe(listener: () => void): () => void {
  listeners.add(listener);
  timer ??= setInterval(() => {
    for (const each of listeners) each();
  }, STEP_MS);
  return () => {
    listeners.delete(listener);
    if (listeners.size) return;
    clearInterval(timer);
    timer = undefined;
  };
}

/** The time, for whatever counts on the screen; one clock moves all of them together. */
export const useNow = () => useSyncExternalStore(subscribe, () => Math.floor(Date.now() / STEP_MS)) * STEP_MS;
