import type { EngineCore } from '../EngineCore.ts';
import type { NdiMediaCommandEntry } from '../media.ts';
import { clearMediaEndTimer } from '../mediaEndTimers.ts';
import type { NdiOutput } from '../outputs.ts';
import { applyCaptureFrameRate } from '../pacing.ts';
import { removeLayer } from './layers.ts';

/** A page may need a moment longer than the clip does. */
const END_MARGIN_MS = 150;

type Command = NdiMediaCommandEntry['command'];

export const groupOf = ({ sourceGroupId }: Command): string => String(sourceGroupId ?? '').trim();

/** The output knows nothing of the item any more; its sound and its picture are still there. */
function forget(output: NdiOutput, id: string): void {
  clearMediaEndTimer(output, id);
  output.mediaSourceIds.delete(id);
  output.naturallyEnded.delete(id);
  output.audioRestartAt.delete(id);
  output.mediaCommands.delete(id);
}

/** Takes an item out with a fade. */
export function fadeOutItem(core: EngineCore, output: NdiOutput, id: string): void {
  forget(output, id);
  output.audioSources.get(id)?.fadeOut();
  applyCaptureFrameRate(core, output);
  void removeLayer(core, output, id, { fadeOutAudio: true });
}

/** Takes an item away at once, such as one that never began. */
export function dropItem(core: EngineCore, output: NdiOutput, id: string): void {
  forget(output, id);
  output.audioSources.get(id)?.stop();
  applyCaptureFrameRate(core, output);
  void removeLayer(core, output, id);
}

export function stopOutputMediaGroup(core: EngineCore, output: NdiOutput, group: string, keepId?: string): void {
  if (!group) return;
  for (const [id, { command }] of [...output.mediaCommands]) {
    if (id !== keepId && groupOf(command) === group) fadeOutItem(core, output, id);
  }
}

export function stopAllOutputMediaExcept(core: EngineCore, output: NdiOutput, keepId: string): void {
  for (const id of [...output.mediaCommands.keys()]) if (id !== keepId) fadeOutItem(core, output, id);
}

/** Ends an item when its time is over, should its page not have done so. */
export function scheduleOutputMediaEnd(core: EngineCore, output: NdiOutput, id: string, command: Command): void {
  clearMediaEndTimer(output, id);
  const seconds = playingSeconds(command);
  if (seconds <= 0) return;
  const end = () => {
    output.mediaEndTimers.delete(id);
    if (!output.mediaSourceIds.has(id)) return;
    dropItem(core, output, id);
    output.naturallyEnded.add(id);
  };
  output.mediaEndTimers.set(id, setTimeout(end, Math.ceil(seconds * 1000 + END_MARGIN_MS)).unref());
}

function playingSeconds({ playbackDuration, duration, trimStart }: Command): number {
  return secondsOf(playbackDuration) || secondsOf(duration) - secondsOf(trimStart);
}

export const secondsOf = (value: unknown): number => Math.max(0, Number(value) || 0);
