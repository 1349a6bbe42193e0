import { setTimeout } from 'node:timers/promises';
import type { Connection } from '../../database/connection.ts';

const SLICE = 50;

/**
 * Writes a long list a few entries at a time and then rests for longer than that took. Whoever else wants to write, such
 * as the main loop, which stands still while it waits, soon finds the database free.
 */
export async function writeInTurns<Entry>(
  db: Connection,
  entries: Entry[],
  write: (slice: Entry[]) => void,
): Promise<void> {
  const writeSlice = db.transaction(write);
  for (let first = 0; first < entries.length; first += SLICE) {
    const begun = performance.now();
    writeSlice.immediate(entries.slice(first, first + SLICE));
    await setTimeout(2 * (performance.now() - begun));
  }
}
