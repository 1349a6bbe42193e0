import type { Level } from '../../../shared/outputs.ts';
import { desktop } from '../../shared/desktop.ts';
import { sleep } from '../../shared/sleep.ts';
import { createStore } from '../../shared/store.ts';
import { keyOf, microphonesIn, type Strip } from '../model/strips.ts';
import { ask, engine } from './engine.ts';
import { keepGain } from './kept.ts';

/** What was moved here and the outputs have not taken yet, by strip. */
const moved = createStore<Record<string, Partial<Level> | undefined>>({});

/** Sound follows a fader in steps of 200 ms, gliding: more requests than these change nothing. */
const STEP_MS = 100;
const untold = new Map<string, Partial<Level>>();
const telling = new Set<string>();

function levelOf(strip: Strip): Level {
  const { status } = engine.get();
  const { audioMasterGain: gain = 1, audioMasterMuted: muted = false } = status?.outputs[strip.outputId] ?? {};
  const microphone = microphonesIn(status).find((each) => keyOf(each) === keyOf(strip));
  return { ...(microphone ?? { gain, muted }), ...moved.get()[keyOf(strip)] };
}

/** Where the fader and the mute of a strip stand: where they were put, also before the outputs know it. */
export function useLevel(strip: Strip): Level {
  engine.use((all) => all.status);
  moved.use((all) => all[keyOf(strip)]);
  return levelOf(strip);
}

export const toggleMute = (strip: Strip) => setLevel(strip, { muted: !levelOf(strip).muted });

export function setLevel(strip: Strip, level: Partial<Level>): void {
  const key = keyOf(strip);
  if (level.gain !== undefined) keepGain(strip, level.gain);
  moved.set({ [key]: { ...moved.get()[key], ...level } });
  untold.set(key, { ...untold.get(key), ...level });
  if (!telling.has(key)) void tell(strip, key);
}

async function tell({ outputId, inputId }: Strip, key: string): Promise<void> {
  telling.add(key);
  for (let level = untold.get(key); level; level = untold.get(key)) {
    untold.delete(key);
    const news = { outputId, ...level };
    await ask('The level did not change', () =>
      inputId === undefined
        ? desktop!.setNdiOutputAudioControls(news)
        : desktop!.setNdiMicrophoneControls({ ...news, inputId }),
    );
    await sleep(STEP_MS);
  }
  telling.delete(key);
  moved.set({ [key]: undefined });
}
