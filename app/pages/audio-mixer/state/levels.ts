import { desktop } from '../../shared/desktop.ts';
import { createStore } from '../../shared/store.ts';
import { keyOf, type Strip } from '../model/strips.ts';
import { ask } from './engine.ts';

interface Level {
  gain?: number;
  muted?: boolean;
}

/** What was moved here and the outputs have not taken yet, by strip. */
export const moved = createStore<Record<string, Level | undefined>>({});

/** Sound follows a fader in steps of 200 ms, gliding: more requests than these change nothing. */
const STEP_MS = 100;
const untold = new Map<string, Level>();
const telling = new Set<string>();

export function setLevel(strip: Strip, level: Level): void {
  const key = keyOf(strip);
  moved.set({ [key]: { ...moved.get()[key], ...level } });
  untold.set(key, { ...untold.get(key), ...level });
  if (!telling.has(key)) void tell(strip, key);
}

async function tell(strip: Strip, key: string): Promise<void> {
  telling.add(key);
  for (let level = untold.get(key); level; level = untold.get(key)) {
    untold.delete(key);
    const { inputId } = strip;
    const news = { ...strip, ...level };
    await ask('The level did not change', () =>
      inputId === undefined
        ? desktop!.setNdiOutputAudioControls(news)
        : desktop!.setNdiMicrophoneControls({ ...news, inputId }),
    );
    await new Promise((resolve) => setTimeout(resolve, STEP_MS));
  }
  telling.delete(key);
  moved.set({ [key]: undefined });
}
