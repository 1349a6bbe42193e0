/*
 * Cancels and forgets an item's end timer, if there is one.
 */
import type { NdiOutput } from './outputs.ts';

export function clearMediaEndTimer(output: NdiOutput, itemId: string): void {
  clearTimeout(output.mediaEndTimers.get(itemId));
  output.mediaEndTimers.delete(itemId);
}
