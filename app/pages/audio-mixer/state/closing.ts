import { holdWindow } from '../../shared/holdWindow.ts';
import { createStore } from '../../shared/store.ts';
import { microphonesIn } from '../model/strips.ts';
import { engine } from './engine.ts';

const LOSS = 'Microphones are on air. Closing this window ends them.';

/** Set once somebody wanted to close this window while microphones are open. */
export const closing = createStore<{ close: (() => void) | null }>({ close: null });

/** What would be lost with this window: open microphones end with it. */
export const lossOf = () => (microphonesIn(engine.get().status).every(({ muted }) => muted) ? '' : LOSS);

export const askBeforeClosing = () => holdWindow(lossOf, (_loss, close) => closing.set({ close }));
