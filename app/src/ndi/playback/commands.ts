import { clipActionOf, clipIdOf, groupOf } from '../../../shared/clipCommands.ts';
import { countedInFile, type NdiVideoCommand } from '../../../shared/media.ts';
import { asText, isRecord } from '../../utils/looseValues.ts';
import { clockNow } from '../clock.ts';
import type { EngineCore } from '../EngineCore.ts';
import { parsePlaybackFrameRate } from '../media.ts';
import { clearMediaEndTimer } from '../mediaEndTimers.ts';
import { resolveNdiOutputTargets } from '../outputIds.ts';
import type { NdiOutput } from '../outputs.ts';
import { applyCaptureFrameRate } from '../pictures/pacing.ts';
import { fadeOutItem, itemsMeant, scheduleOutputMediaEnd } from './items.ts';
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
  const id = clipIdOf(command, event.itemId);
  const action = clipActionOf(command);
  const targets = resolveNdiOutputTargets(event.renderTarget);
  for (const target of targets) {
    const output = core.outputs[target];
    if (action === 'play') play(core, output, id, command, target === targets[0]);
    else if (action === 'mute') mute(core, output, id, command);
    else stop(core, output, id, command);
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
  output.mediaCommands.delete(id); // it comes as the latest
  dropSuperseded(core, output, id, command);
  clearMediaEndTimer(output, id);
  output.sound.sources.get(id)?.stop();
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
  for (const other of itemsMeant(output, command, id))
    if (output.sound.sources.get(other)?.playbackReady === false) fadeOutItem(core, output, other);
}

function mute(core: EngineCore, output: NdiOutput, id: string, command: Partial<NdiVideoCommand>): void {
  const muted = command.muted === true;
  for (const itemId of itemsMeant(output, command, id)) {
    const entry = output.mediaCommands.get(itemId)!;
    entry.command.muted = muted;
    const source = output.sound.sources.get(itemId);
    if (source) source.muted = muted;
    setLocalAudio(output, itemId, core.localAudioEnabled && entry.localAudioPrimary && !muted);
  }
}

function stop(core: EngineCore, output: NdiOutput, id: string, command: Partial<NdiVideoCommand>): void {
  if (!id && !groupOf(command)) stopAll(core, output);
  else for (const itemId of itemsMeant(output, command, id)) fadeOutItem(core, output, itemId);
}

/** The page clears itself by the same command. */
function stopAll(core: EngineCore, output: NdiOutput): void {
  for (const id of [...output.mediaEndTimers.keys()]) clearMediaEndTimer(output, id);
  for (const known of [output.mediaSourceIds, output.naturallyEnded, output.audioRestartAt, output.mediaCommands]) {
    known.clear();
  }
  for (const source of [...output.sound.sources.values()]) source.fadeOut();
  applyCaptureFrameRate(core, output);
}
