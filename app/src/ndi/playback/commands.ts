import { clipActionOf, clipIdOf, countedInFile, groupOf } from '../../../shared/clipCommands.ts';
import type { NdiVideoCommand } from '../../../shared/media.ts';
import { isRecord } from '../../utils/looseValues.ts';
import type { EngineCore } from '../EngineCore.ts';
import { resolveNdiOutputTargets } from '../outputIds.ts';
import type { NdiOutput } from '../outputs.ts';
import { applyCaptureFrameRate } from '../pictures/pacing.ts';
import { itemsMeant, MediaItem } from './MediaItem.ts';

/** What a graphics update says about a clip, as the server hands it on. */
export interface NdiVideoCommandEvent {
  renderTarget?: unknown;
  itemId?: unknown;
  command?: unknown;
}

/** Plays, mutes or stops media on the outputs that a command names. The pages hear of it by themselves. */
export function handleNdiVideoCommand(core: EngineCore, event: NdiVideoCommandEvent): boolean {
  const named = resolveNdiOutputTargets(event.renderTarget).map((target) => core.outputs[target]);
  // They start one after the other, and a page that comes later is brought what is on air.
  const outputs = named.filter(({ active }) => active);
  if (!outputs.length || !isRecord(event.command)) return false;
  const command = countedInFile(event.command as Partial<NdiVideoCommand>);
  const id = clipIdOf(command, event.itemId);
  const action = clipActionOf(command);
  for (const output of outputs) {
    if (action === 'play') play(core, output, id, command);
    else if (action === 'mute') mute(output, id, command);
    else stop(core, output, id, command);
  }
  core.emitStatus();
  return true;
}

function play(core: EngineCore, output: NdiOutput, id: string, command: Partial<NdiVideoCommand>): void {
  output.items.get(id)?.forget(); // it comes as the latest
  // takes that never came to begin make way without a complaint from their page; what is on air stays until this shows
  for (const other of itemsMeant(output, command, id))
    if (output.sound.sources.get(other.id)?.playbackReady === false) other.fadeOut();
  new MediaItem(core, output, id, command).play();
}

function mute(output: NdiOutput, id: string, command: Partial<NdiVideoCommand>): void {
  for (const item of itemsMeant(output, command, id)) item.setSound(command);
}

function stop(core: EngineCore, output: NdiOutput, id: string, command: Partial<NdiVideoCommand>): void {
  if (!id && !groupOf(command)) stopAll(core, output);
  else for (const item of itemsMeant(output, command, id)) item.fadeOut();
}

/** The page clears itself by the same command. */
function stopAll(core: EngineCore, output: NdiOutput): void {
  for (const item of [...output.items.values()]) item.forget();
  for (const source of [...output.sound.sources.values()]) source.fadeOut();
  applyCaptureFrameRate(core, output);
}
