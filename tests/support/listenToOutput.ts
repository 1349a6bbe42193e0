import { on } from 'node:events';
import type { TestContext } from 'node:test';
import type { SeenFrame } from './ndiReceiver.ts';
import { watchOutput } from './watchOutput.ts';

/** What a receiver hears of a desktop's first output, from the moment it is asked for to the end of the test. */
export async function listenToOutput(t: TestContext, home: string, registry: string) {
  const receiver = await watchOutput(home, registry);
  t.after(() => receiver.kill());
  let steepest = 0;
  let lowest = Number.POSITIVE_INFINITY;
  receiver.on('message', ({ type, low = 0, step = 0 }: SeenFrame) => {
    if (type !== 'audio') return;
    steepest = Math.max(steepest, step);
    lowest = Math.min(lowest, low);
  });
  return {
    /** Waits for a whole block at this level. The lowest one counts from there. */
    hears: async (level: number) => {
      const frames = on(receiver, 'message') as AsyncIterable<[SeenFrame]>;
      for await (const [{ type, peak = 0, low = 0 }] of frames) {
        if (type !== 'audio' || Math.abs(peak - level) > 0.01 || Math.abs(low - level) > 0.01) continue;
        lowest = low;
        return;
      }
    },
    steepest: () => steepest,
    lowest: () => lowest,
  };
}
