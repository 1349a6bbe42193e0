/*
 * Gives microphones the keys F1 to F8 and the outputs those after them, and toggles a strip's mute
 * when its key is pressed. Each new status updates the seats, which the key handler and the
 * strips' labels both read. The seats lie in the session storage, so they outlast a reload of the
 * page.
 */
import { OUTPUTS } from '../../../shared/air.ts';
import { readKept, writeKept } from '../../shared/kept.ts';
import { seat } from '../../shared/seats.ts';
import { createStore } from '../../shared/store.ts';
import { idOf, keyOf, microphonesIn, type Strip } from '../model/strips.ts';
import { engine } from './engine.ts';
import { toggleMute } from './levels.ts';

const MICROPHONE_KEYS = 8;
const KEPT = 'torva-mixer-keys';

/** Microphones by their keys, F1 first. Each keeps its own, whatever comes or goes beside it. */
export const keys = createStore<{ seats: readonly (string | null)[] }>({
  seats: readKept(KEPT, sessionStorage) ?? [],
});

export function listenToKeys(): void {
  engine.subscribe(() => {
    const { status } = engine.get();
    if (!status) return;
    const { seats } = keys.get();
    const now = seat(seats, microphonesIn(status).map(keyOf), MICROPHONE_KEYS);
    // A status arrives several times a second; without this each one would write to the storage
    // and set the store.
    if (now.join() === seats.join()) return;
    writeKept(KEPT, now, sessionStorage);
    keys.set({ seats: now });
  });
  window.addEventListener('keydown', (event) => {
    const number = Number(/^F(\d+)$/.exec(event.key)?.[1]);
    // Other keys give NaN, which fails every comparison. Written as "number > ..." the test would
    // let them through.
    if (!(number <= MICROPHONE_KEYS + OUTPUTS.length)) return;
    event.preventDefault();
    const strip = stripAt(number);
    // A key held down repeats, and would otherwise flip the mute again and again.
    if (strip && !event.repeat) toggleMute(strip);
  });
}

function stripAt(number: number): Strip | undefined {
  // F9 gives index 0, the first output. F3 gives -6, finds nothing, and goes on to the seats.
  const output = OUTPUTS[number - MICROPHONE_KEYS - 1];
  if (output) return { outputId: idOf(output) };
  const key = keys.get().seats[number - 1];
  return microphonesIn(engine.get().status).find((microphone) => keyOf(microphone) === key);
}

/** F9 and F10 are the outputs'; beyond eight microphones some have no key. */
export function useKeyOf(strip: Strip): string {
  const seats = keys.use((all) => all.seats);
  const output = OUTPUTS.findIndex((each) => idOf(each) === strip.outputId);
  // For the first output 8 + 0 becomes F9. A microphone without a seat gives -1 and so no key.
  const number = strip.inputId === undefined ? MICROPHONE_KEYS + output : seats.indexOf(keyOf(strip));
  const hasKey = number >= 0 && (strip.inputId === undefined || number < MICROPHONE_KEYS);
  return hasKey ? `F${number + 1}` : '';
}
