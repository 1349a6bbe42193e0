import { setTimeout as pause } from 'node:timers/promises';
import type { NativeAudioFrame, NativeVideoFrame, NdiSender } from '../../app/src/ndi/binding.ts';

// An NDI binding that tells the parent process what native code would have got, and fails on command: by the
// colour of a picture's first pixel, so that a test steers it through the sender process's own messages.

export const SLOW_BLUE = 1;
export const FAILING_BLUE = 2;
export const CRASHING_BLUE = 3;

export const initialize = (): boolean => process.env.FAKE_NDI !== 'broken';
export const version = (): string => 'fake 1.0';

export async function send({ name }: { name: string }): Promise<NdiSender> {
  const tell = (kind: string, frame: NativeVideoFrame | NativeAudioFrame) =>
    process.send?.({
      type: 'native',
      kind,
      name,
      ...frame,
      timecode: String(frame.timecode),
      data: [...frame.data.subarray(0, 8)],
    });
  return {
    sourcename: () => `COMPUTER (${name})`,
    connections: () => 2,
    audio: async (frame) => void tell('audio', frame),
    video: async (frame) => {
      const [blue] = frame.data;
      if (blue === CRASHING_BLUE) process.exit(7);
      if (blue === SLOW_BLUE) await pause(150);
      if (blue === FAILING_BLUE) throw Object.assign(new Error('The adapter is gone'), { code: 'ADAPTER_GONE' });
      tell('video', frame);
    },
  };
}
