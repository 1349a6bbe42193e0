import { fork } from 'node:child_process';
import { on } from 'node:events';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { SeenFrame } from './ndiReceiver.ts';

/** What a receiver hears of a desktop's first output, from the moment it is asked for. */
export function listenToOutput(home: string, registry: string) {
  const receiver = fork(join(import.meta.dirname, 'ndiReceiver.ts'), {
    env: { ...process.env, TORVA_NDI_LOOPBACK_DIR: registry },
  });
  const log = readFileSync(join(home, '.torva/desktop-main.log'), 'utf8');
  receiver.send([/"render1":"([^"]+)"/.exec(log)![1]]);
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
    end: () => receiver.kill(),
  };
}
