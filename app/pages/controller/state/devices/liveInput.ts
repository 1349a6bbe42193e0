/*
 * Draws the desktop's NDI pictures straight onto a canvas, while the store gets only the list of
 * sources and a coarse time of the last picture.
 */
import type { NdiSource } from '../../../../shared/outputs.ts';
import { desktop } from '../../../shared/desktop.ts';
import { attempt } from '../../../shared/notices.ts';
import { steady } from '../../../shared/steady.ts';
import { createStore } from '../../../shared/store.ts';

/** What can be watched, and when the last picture came; every picture would be too often to draw the panel. */
export const liveInput = createStore<{ sources: NdiSource[]; seenAt: number }>({ sources: [], seenAt: steady() });

const SEEN_MS = 500;

export const watchSource = (source: NdiSource) => {
  // The time counts from the request, not from a picture of the source before.
  liveInput.set({ seenAt: steady() });
  return attempt('The live input did not start', () => desktop!.startNdiLiveInput(source));
};

export const stopWatching = () => attempt('The live input did not stop', desktop!.stopNdiLiveInput);

export async function lookForSources(): Promise<void> {
  const sources = await attempt('No sources were found', desktop!.refreshNdiSources);
  // Without an answer the list stays as it was.
  if (sources) liveInput.set({ sources });
}

export function followSources(): () => void {
  const keep = (sources: NdiSource[]) => liveInput.set({ sources });
  void desktop!.listNdiSources().then(keep);
  return desktop!.onNdiSources(keep);
}

export function followPicture(canvas: HTMLCanvasElement): () => void {
  return desktop!.onNdiFrame(({ xres, yres, data }) => {
    // Setting a canvas's size clears it, even to the same value, so only a change sets it.
    if (canvas.width !== xres || canvas.height !== yres) Object.assign(canvas, { width: xres, height: yres });
    canvas.getContext('2d')?.putImageData(new ImageData(data, xres, yres), 0, 0);
    // With pictures 40 ms apart, every 13th is noted, after 520 ms; seenAt may lag that far
    // behind.
    if (steady() - liveInput.get().seenAt > SEEN_MS) liveInput.set({ seenAt: steady() });
  });
}
