import { desktop } from '../../shared/desktop.ts';
import { readKept, writeKept } from '../../shared/kept.ts';
import { keyOf, microphonesIn, type Strip } from '../model/strips.ts';
import { ask } from './engine.ts';

/** The outputs forget their microphones with this window; this computer's browser keeps them. */
const KEPT = 'torva-mixer-microphones';

/** A microphone of this computer. */
export interface Device {
  id: string;
  name: string;
}

interface Kept {
  outputId: string;
  inputId: string;
  name: string;
  gain?: number;
}

const kept = () => readKept<Record<string, Kept>>(KEPT) ?? {};
const store = (all: Record<string, Kept>) => writeKept(KEPT, all);

export const keep = (microphone: Kept) => store({ ...kept(), [keyOf(microphone)]: microphone });

export function forget(strip: Strip): void {
  const { [keyOf(strip)]: _, ...others } = kept();
  store(others);
}

export function keepGain(strip: Strip, gain: number): void {
  const microphone = kept()[keyOf(strip)];
  if (microphone) keep({ ...microphone, gain });
}

/** Muted, as every new one is: nobody goes on air because a window opens. */
export const bringBack = (devices: readonly Device[]) =>
  ask('The microphones of last time did not come back', async () => {
    const there = microphonesIn(await desktop!.getNdiStatus()).map(keyOf);
    for (const [key, microphone] of Object.entries(kept())) {
      const isConnected = devices.some(({ id }) => id === microphone.inputId);
      if (isConnected && !there.includes(key)) await desktop!.configureNdiMicrophone(microphone);
    }
  });
