import { countedInFile, type NdiVideoCommand } from '../../../shared/media.ts';
import { asText, isRecord } from '../../utils/looseValues.ts';
import { clockNow } from '../clock.ts';
import type { EngineCore } from '../EngineCore.ts';
import { parsePlaybackFrameRate } from '../media.ts';
import { clearMediaEndTimer } from '../mediaEndTimers.ts';
import { type NdiOutput, resolveNdiOutputTargets } from '../outputs.ts';
import { applyCaptureFrameRate } from '../pacing.ts';
import { fadeOutItem, groupOf, scheduleOutputMediaEnd, stopOutputMediaGroup } from './items.ts';
import { setLocalAudio } from './layers.ts';
import { startOutputAudio } from './sounds.ts';

/** What a graphics update says about a clip, as the server hands it on. */
export interface NdiVideoCommandEvent {
  renderTarget?: unknown;
  itemId?: unknown;
  command?: unknown;
}

/** Plays, mutes or stops media on the outputs that a command names. The pages hear of it by themselves. */
export function handleNdiVideoCommand(core: EngineCore, event: NdiVideoCommandEvent): boolean {
  if (!core.started || !isRecord(event.command)) return false;
  const command = countedInFile(event.command as Partial<NdiVideoCommand>);
  const id = (asText(event.itemId) || asText(command.itemId)).trim();
  const targets = resolveNdiOutputTargets(event.renderTarget);
  for (const target of targets) {
    const output = core.outputs[target];
    const action = asText(command.action).toLowerCase();
    if (action === 'play') {
      play(core, output, id || `${command.connectionId}:${command.path}`, command, target === targets[0]);
    } else if (action === 'mute') mute(core, output, id, command);
    else stop(core, output, id, groupOf(command));
  }
  core.emitStatus();
  return true;
}

function play(
  core: EngineCore,
  output: NdiOutput,
  id: string,
  command: Partial<NdiVideoCommand>,
  localAudioPrimary: boolean,
): void {
  dropSuperseded(core, output, id, command);
  clearMediaEndTimer(output, id);
  output.audioSources.get(id)?.stop();
  output.mediaSourceIds.add(id);
  output.naturallyEnded.delete(id);
  output.audioRestartAt.delete(id);
  const entry = {
    command: { ...command },
    localAudioPrimary,
    sourceFrameRate: parsePlaybackFrameRate(command.sourceFrameRate),
    sourceFrameRateReported: false,
    at: clockNow(),
  };
  output.mediaCommands.set(id, entry);
  applyCaptureFrameRate(core, output);
  if (asText(command.mediaType).toLowerCase() === 'image') scheduleOutputMediaEnd(core, output, id, command);
  else if (Number.isInteger(command.connectionId) && asText(command.path).trim())
    startOutputAudio(core, output, id, entry);
}

/**
 * Takes that never came to begin make way for the next one, without a word of complaint from their page. What is on air
 * stays until that shows.
 */
function dropSuperseded(core: EngineCore, output: NdiOutput, id: string, command: Partial<NdiVideoCommand>): void {
  const group = groupOf(command);
  const replaces = (other: Partial<NdiVideoCommand>) =>
    command.replaceAllOnReady === true ||
    (command.replaceGroupOnReady === true && group !== '' && groupOf(other) === group);
  for (const [otherId, other] of [...output.mediaCommands]) {
    const isWaiting = output.audioSources.get(otherId)?.playbackReady === false;
    if (otherId !== id && isWaiting && replaces(other.command)) fadeOutItem(core, output, otherId);
  }
}

function mute(core: EngineCore, output: NdiOutput, id: string, command: Partial<NdiVideoCommand>): void {
  const muted = command.muted === true;
  const group = groupOf(command);
  for (const [itemId, entry] of output.mediaCommands) {
    if (itemId !== id && !(group && groupOf(entry.command) === group)) continue;
    entry.command.muted = muted;
    const source = output.audioSources.get(itemId);
    if (source) source.muted = muted;
    setLocalAudio(output, itemId, core.localAudioEnabled && entry.localAudioPrimary && !muted);
  }
}

function stop(core: EngineCore, output: NdiOutput, id: string, group: string): void {
  if (group) stopOutputMediaGroup(core, output, group);
  else if (id) fadeOutItem(core, output, id);
  else stopAll(core, output);
}

/** The page clears itself by the same command. */
function stopAll(core: EngineCore, output: NdiOutput): void {
  for (const id of [...output.mediaEndTimers.keys()]) clearMediaEndTimer(output, id);
  for (const known of [output.mediaSourceIds, output.naturallyEnded, output.audioRestartAt, output.mediaCommands]) {
    known.clear();
  }
  for (const source of [...output.audioSources.values()]) source.fadeOut();
  applyCaptureFrameRate(core, output);
}
