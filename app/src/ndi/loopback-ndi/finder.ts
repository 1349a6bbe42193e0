/*
 * Lists the registry's sources and waits for a change by comparing their JSON text with that at
 * the start, every 100 ms or sooner near the end, until the time is up.
 */
import { setTimeout as pause } from 'node:timers/promises';
import type { NdiFinder } from '../binding.ts';
import { sources } from './registry.ts';

const LOOK_EVERY_MS = 100;

export async function find(): Promise<NdiFinder> {
  return {
    sources,
    wait: async (milliseconds) => {
      const until = performance.now() + milliseconds;
      const before = JSON.stringify(sources());
      while (performance.now() < until) {
        await pause(Math.min(LOOK_EVERY_MS, Math.max(1, until - performance.now())));
        if (JSON.stringify(sources()) !== before) return true;
      }
      return false;
    },
  };
}
