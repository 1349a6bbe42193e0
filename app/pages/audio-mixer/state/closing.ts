import { createStore } from '../../shared/store.ts';
import { microphonesIn } from '../model/strips.ts';
import { engine } from './engine.ts';

/** Set once somebody wanted to close this window while microphones are open: they end with it. */
export const closing = createStore({ isAsked: false });

let isLeaving = false;

export function askBeforeClosing(): void {
  window.addEventListener('beforeunload', (event) => {
    if (isLeaving || microphonesIn(engine.get().status).every(({ muted }) => muted)) return;
    event.preventDefault();
    closing.set({ isAsked: true });
  });
}

export function close(): void {
  isLeaving = true;
  window.close();
}
