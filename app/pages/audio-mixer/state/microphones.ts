/*
 * Finds this computer's microphones, listens to those that the outputs have open, and sends their
 * sound to the desktop. The engine's status decides: each change of it starts hear for a newly
 * wanted device and aborts those no longer wanted. The heard map holds one controller for each
 * device, so a microphone on two outputs is captured once and its samples are sent twice. Adding
 * and removing only ask the desktop and update what is kept; the listening follows from the next
 * status.
 */
import type { Output } from '../../../shared/air.ts';
import { desktop } from '../../shared/desktop.ts';
import { sleep } from '../../shared/sleep.ts';
import { createStore } from '../../shared/store.ts';
import { idOf, microphonesIn } from '../model/strips.ts';
import { STUDIO_RATE } from '../model/studioRate.ts';
import { ask, engine } from './engine.ts';
import { bringBack, type Device, forget, keep } from './kept.ts';
import { listen } from './listen.ts';

/** The microphones of this computer. */
export const microphones = createStore<{
  devices: readonly Device[];
  /** The system or the browser lets nobody listen. */
  refused: boolean;
  /** Wanted, but not there. */
  lost: ReadonlySet<string>;
}>({ devices: [], refused: false, lost: new Set() });

/** How loud each one is, whatever its fader says. */
export const peaks = createStore<Record<string, number>>({});

const AGAIN_MS = 2000;
/**
 * Applied to each packet, so the meter falls gently: after 0.8, silence shows 0.68, then 0.578.
 */
const FALL = 0.85;
const heard = new Map<string, AbortController>();

/** Listens to whatever the outputs have open: the engine knows it, also after this page had died. */
export function followMicrophones(): void {
  // The search has to end first, as bringBack skips whatever isn't among the devices.
  void lookForMicrophones().then(() => bringBack(microphones.get().devices));
  navigator.mediaDevices.addEventListener('devicechange', lookForMicrophones);
  engine.subscribe(() => {
    const wanted = new Set(microphonesIn(engine.get().status).map(({ inputId }) => inputId));
    for (const id of wanted) if (!heard.has(id)) void hear(id);
    // The entry isn't deleted here: hear does so itself once its listening has ended.
    for (const [id, ending] of heard) if (!wanted.has(id)) ending.abort();
  });
}

export async function lookForMicrophones(): Promise<void> {
  let found = await inputs();
  // An empty list passes too, so without a microphone nobody is asked for permission and nothing
  // counts as refused.
  const isAllowed = found.every(({ label }) => label) || (await mayListen());
  // Read again, since the names may have become readable only through the permission.
  if (isAllowed) found = await inputs();
  // These two ids are aliases for devices that are listed under their own id as well. They are
  // used only when nothing else is found.
  const real = found.filter(({ deviceId }) => !['default', 'communications'].includes(deviceId));
  const devices = (real.length ? real : found).map(({ deviceId, label }) => ({ id: deviceId, name: nameOf(label) }));
  microphones.set({ refused: !isAllowed, devices: isAllowed ? devices : [] });
}

const inputs = async () =>
  (await navigator.mediaDevices.enumerateDevices()).filter(({ kind }) => kind === 'audioinput');

/** Microphones have no names until one was heard. */
async function mayListen(): Promise<boolean> {
  try {
    const stream = await navigator.mediaDevices.getUserMedia({ audio: true });
    for (const track of stream.getTracks()) track.stop();
    return true;
  } catch (error) {
    // Only a denial counts as refused; a failure of another kind, such as a missing device,
    // doesn't.
    return (error as DOMException).name !== 'NotAllowedError';
  }
}

/** Without the numbers that some systems put behind it. */
const nameOf = (label: string) => label.replace(/ \([\da-f]{4}:[\da-f]{4}\)$/, '') || 'Microphone';

async function hear(id: string): Promise<void> {
  const ending = new AbortController();
  heard.set(id, ending);
  const take = ({ samples, channels, peak }: Parameters<Parameters<typeof listen>[1]>[0]) => {
    // Checked first, because markLost sets the store each time and packets come about twenty times
    // a second.
    if (microphones.get().lost.has(id)) markLost(id, false);
    peaks.set({ [id]: Math.max(peak, (peaks.get()[id] ?? 0) * FALL) });
    // Read afresh for each packet, so an output that gets this microphone later has its sound
    // without a new start.
    for (const { outputId, inputId } of microphonesIn(engine.get().status)) {
      if (inputId !== id) continue;
      desktop!.sendNdiMicrophoneAudio({ outputId, inputId, sampleRate: STUDIO_RATE, channels, samples });
    }
  };
  await listen(id, take, ending.signal).catch((error) => {
    if (error.name === 'NotAllowedError') microphones.set({ refused: true });
  });
  peaks.set({ [id]: 0 });
  const { aborted } = ending.signal;
  // An ending that nobody asked for means that the microphone is gone; after an abort it is simply
  // not wanted.
  markLost(id, !aborted);
  if (!aborted) await sleep(AGAIN_MS);
  // Until this line the entry keeps a second hear from starting. After a loss it stays for the two
  // seconds, and the next status that still wants the device then tries again.
  heard.delete(id);
}

function markLost(id: string, isLost: boolean): void {
  // A copy, so that readers of the store get a new set and notice the change.
  const lost = new Set(microphones.get().lost);
  if (isLost) lost.add(id);
  else lost.delete(id);
  microphones.set({ lost });
}

export const addMicrophone = (output: Output, { id, name }: Device) =>
  ask('The microphone was not added', async () => {
    const microphone = { outputId: idOf(output), inputId: id, name };
    // Kept only once the desktop has accepted it, so a failed request leaves nothing to bring back
    // next time.
    await desktop!.configureNdiMicrophone(microphone);
    keep(microphone);
  });

export const removeMicrophone = (output: Output, inputId: string) =>
  ask('The microphone was not removed', async () => {
    const microphone = { outputId: idOf(output), inputId };
    // Forgotten only after it has stopped; if that fails, it stays among those kept.
    await desktop!.stopNdiMicrophone(microphone);
    forget(microphone);
  });
