import { randomId } from './randomId.ts';
import { createStore, type Store } from './store.ts';

/** The controller ends the desktop with its window, so it asks for the others, too: they tell it what they would lose. */
const LINE = 'torva-losses';

interface Told {
  window: string;
  /** Empty when nothing would be lost any more. */
  loss: string;
}

type Followed = readonly Pick<Store<object>, 'subscribe'>[];

/** Keeps the controller told of what would be lost here with the desktop. */
export function tellLoss(lossOf: () => string, stores: Followed): void {
  const window = randomId();
  // Held until the window is gone, whatever ends it. Addresses without locks aren't the desktop's own.
  void navigator.locks?.request(window, () => {
    const line = new BroadcastChannel(LINE);
    let told = '';
    const tell = () => {
      told = lossOf();
      const [name] = document.title.split(' · ');
      line.postMessage({ window, loss: told && `${name}: ${told}` } satisfies Told);
    };
    line.onmessage = ({ data }) => data === 'ask' && told && tell();
    const look = () => void (told !== lossOf() && tell());
    for (const store of stores) store.subscribe(look);
    look();
    return new Promise(() => {});
  });
}

/** What the other windows would lose, in their own words. */
export const losses = createStore<{ told: ReadonlyMap<string, string> }>({ told: new Map() });

export function followLosses(): void {
  const line = new BroadcastChannel(LINE);
  line.onmessage = ({ data }: MessageEvent<Told | 'ask'>) => {
    if (data === 'ask') return;
    const { window, loss } = data;
    if (!losses.get().told.has(window)) void navigator.locks.request(window, () => take(window, ''));
    take(window, loss);
  };
  line.postMessage('ask');
}

const take = (window: string, loss: string) => losses.set({ told: new Map(losses.get().told).set(window, loss) });
