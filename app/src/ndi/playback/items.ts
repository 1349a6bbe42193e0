import { clipsMeant } from '../../../shared/clipCommands.ts';
import type { ClipEnd } from '../../../shared/media.ts';
import type { EngineCore } from '../EngineCore.ts';
import type { NdiMediaCommandEntry } from '../media.ts';
import { clearMediaEndTimer } from '../mediaEndTimers.ts';
import type { NdiOutput } from '../outputs.ts';
import { applyCaptureFrameRate } from '../pictures/pacing.ts';
import { fadeOutLayer, removeLayer } from './layers.ts';

/** A page may need a moment longer than the clip does. */
const END_MARGIN_MS = 150;

type Command = NdiMediaCommandEntry['command'];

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
  output.sound.sources.get(id)?.fadeOut();
  applyCaptureFrameRate(core, output);
  void fadeOutLayer(core, output, id);
}

/** Takes an item away at once that nobody took out. */
export function dropItem(core: EngineCore, output: NdiOutput, id: string, why: ClipEnd): void {
  forget(output, id);
  output.sound.sources.get(id)?.stop();
  applyCaptureFrameRate(core, output);
  void removeLayer(core, output, id, why);
}

/** Items that a command means, in the order in which they were played. */
export const itemsMeant = ({ mediaCommands }: NdiOutput, command: Command, id: string): string[] =>
  clipsMeant(
    command,
    id,
    [...mediaCommands].map(([each, entry]) => [each, entry.command]),
  );

/** Ends an item when its time is over, should its page not have done so. */
export function scheduleOutputMediaEnd(core: EngineCore, output: NdiOutput, id: string, command: Command): void {
  clearMediaEndTimer(output, id);
  const seconds = playingSeconds(command);
  if (seconds <= 0) return;
  const end = () => {
    output.mediaEndTimers.delete(id);
    if (!output.mediaSourceIds.has(id)) return;
    dropItem(core, output, id, 'over');
    output.naturallyEnded.add(id);
  };
  output.mediaEndTimers.set(id, setTimeout(end, Math.ceil(seconds * 1000 + END_MARGIN_MS)).unref());
}

function playingSeconds({ playbackDuration, duration, trimStart }: Command): number {
  return secondsOf(playbackDuration) || secondsOf(duration) - secondsOf(trimStart);
}

export const secondsOf = (value: unknown): number => Math.max(0, Number(value) || 0);
