import type { SoundEnd } from '../../../shared/music.ts';
import { clockNow } from '../clock.ts';
import type { EngineCore } from '../EngineCore.ts';
import type { NdiMediaCommandEntry } from '../media.ts';
import { musicOn } from '../music/musicOn.ts';
import type { NdiOutput } from '../outputs.ts';
import { BLOCK_SAMPLES, SAMPLE_RATE } from '../sound/audioBlocks.ts';
import { dropItem, secondsOf } from './items.ts';
import { tellTrouble } from './layers.ts';
import { MediaSound } from './MediaSound.ts';
import { startTogether } from './startTogether.ts';

const STALL_MS = 10_000;
const COOLDOWN_MS = 3000;
/** A picture waits no longer for its sound. One that has none itself by then was given up by its page. */
const LONGEST_WAIT_MS = 12_000;
const GRACE_MS = 4000;
/** A second: long enough for a decoder to begin. */
const BLOCKS_AHEAD = 5;

/** Decodes an item's sound. As soon as there is some, or it is clear that there is none, picture and sound start. */
export function startOutputAudio(core: EngineCore, output: NdiOutput, id: string, entry: NdiMediaCommandEntry): void {
  const newSound = new MediaSound(core, output, id, entry, {
    ...resumption(output, entry),
    onReady: (sound) => {
      if (!sound.playbackReady) void startTogether(core, output, sound);
    },
    onEnded: (sound, end) => ended(core, output, sound, end),
  });
  newSound.start();
  if (entry.command.mediaType === 'audio') return;
  setTimeout(() => {
    if (!newSound.isCurrent || newSound.bufferReady) return;
    tellTrouble(output, id, 'begins without its sound, which has not come yet');
    newSound.markReady();
  }, LONGEST_WAIT_MS).unref();
}

/** A clip that is on air goes on where its picture is by then. */
function resumption(output: NdiOutput, { startedAtSample, command }: NdiMediaCommandEntry) {
  if (startedAtSample === undefined) return {};
  const atSample = output.timeline.sound + BigInt(BLOCKS_AHEAD * BLOCK_SAMPLES);
  const seconds = secondsOf(command.trimStart) + Number(atSample - startedAtSample) / SAMPLE_RATE;
  return { resumes: { atSample, seconds } };
}

function ended(core: EngineCore, output: NdiOutput, { id, entry, name }: MediaSound, end: SoundEnd): void {
  // the rest of a sound that broke off is still to come
  if (end === 'takenOut' || end === 'brokeOff') return;
  output.naturallyEnded.add(id);
  if (entry.command.mediaType !== 'audio') return;
  dropItem(core, output, id, end === 'played' ? 'over' : 'unplayable');
  if (end === 'played') return;
  core.diagnose({
    level: 'error',
    area: 'Media playback',
    code: 'MEDIA_AUDIO_FAILED',
    title: 'A sound could not be played',
    message: `${name} has no sound that can be played.`,
    suggestion: 'Check that the file is still there and plays elsewhere.',
    details: { output: output.id, source: name },
  });
}

/**
 * Every two seconds: a clip whose decoder hangs or broke off gets a new one, and the operator hears of it. Music notices
 * a break by itself.
 */
export function checkAudioSources(core: EngineCore): void {
  for (const output of core.allOutputs) {
    if (!output.active) continue;
    for (const id of [...output.mediaSourceIds]) {
      const entry = output.mediaCommands.get(id);
      if (entry && entry.command.mediaType !== 'image' && !output.naturallyEnded.has(id))
        check(core, output, id, entry);
    }
    for (const track of musicOn(output) as MediaSound[]) {
      // one that never gave anything ends by it: a source that hangs holds up one track, not the list
      if (track.isDecoding && isStalled(track, clockNow(), track.entry.at)) track.replaceDecoder();
    }
  }
}

function check(core: EngineCore, output: NdiOutput, id: string, entry: NdiMediaCommandEntry): void {
  const now = clockNow();
  const sound = output.sound.sources.get(id) as MediaSound | undefined;
  const restartedAt = output.audioRestartAt.get(id) ?? Number.NEGATIVE_INFINITY;
  const mayRestart = now - restartedAt >= COOLDOWN_MS;
  if (sound?.isDecoding) {
    if (!isStalled(sound, now)) output.audioRestartAt.delete(id);
    else if (mayRestart) restart(core, output, id, entry, '[NDI] Recovering stalled media audio');
    return;
  }
  // the rest of its sound is still being played
  if (sound && (!sound.decodeFailed || sound.buffer.length > 0 || !sound.playbackReady)) return;
  if (now - entry.at >= GRACE_MS && mayRestart) restart(core, output, id, entry, '[NDI] Recovering lost media audio');
}

/** One that waits because enough is decoded isn't stalled. */
const isStalled = ({ lastBufferAt, isWaiting }: MediaSound, now: number, begunAt = now) =>
  !isWaiting && now - (lastBufferAt || begunAt) > STALL_MS;

function restart(core: EngineCore, output: NdiOutput, id: string, entry: NdiMediaCommandEntry, words: string): void {
  output.audioRestartAt.set(id, clockNow());
  const source = entry.command.name ?? id;
  core.logger.warn?.(words, { output: output.id, source });
  tellRestart(core, output, source);
  tellTrouble(output, id, 'lost its sound. It is being started again.');
  startOutputAudio(core, output, id, entry);
}

export function tellRestart(core: EngineCore, output: NdiOutput, source: string): void {
  core.diagnoseRarely(output, {
    level: 'warning',
    area: 'Media playback',
    code: 'MEDIA_AUDIO_RESTARTED',
    title: 'A sound broke off',
    message: `The sound of ${source} broke off on ${output.id} and was started again.`,
    suggestion: 'Check that the media file is still available.',
    details: { output: output.id, source },
  });
}
