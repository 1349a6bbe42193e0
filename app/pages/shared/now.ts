import { useSyncExternalStore } from 'react';
import { formatDateKeyFromDate } from '../../shared/calendarDays.ts';
import { steady } from './steady.ts';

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

/** The time of day; one clock moves everything on the screen together. */
export const useNow = () => useSyncExternalStore(subscribe, () => Math.floor(Date.now() / STEP_MS)) * STEP_MS;

/** Whoever asks for the day is drawn again when the next one begins. */
export const useToday = () => useSyncExternalStore(subscribe, () => formatDateKeyFromDate(new Date()));

/** The time for whatever counts down to something on air. */
export const useSteadyNow = () => useSyncExternalStore(subscribe, () => Math.floor(steady() / STEP_MS)) * STEP_MS;

/** Whether a moment of the steady time has come; whoever asks is drawn again when it does. */
export const usePassed = (moment: number) => useSyncExternalStore(subscribe, () => steady() >= moment);
