/*
 * Carries out the music player's commands on both render outputs. A command for levels touches the
 * tracks that are there; any other first retires tracks under a new id and then, where the output
 * is among the routes, starts the new one under the id that became free. How each track ended is
 * kept in the output's `musicEnds`, which goes out with the status.
 */
import { secondsOf } from '../../../shared/clipCommands.ts';
import type { Unread } from '../../../shared/looseValues.ts';
import { type NdiMusicCommand, QUICK_FADE_SECONDS } from '../../../shared/music.ts';
import { asText, limited } from '../../utils/looseValues.ts';
import { clockNow } from '../clock.ts';
import type { EngineCore } from '../EngineCore.ts';
import type { NdiOutput } from '../outputs.ts';
import { applyCaptureFrameRate } from '../pictures/pacing.ts';
import { MediaSound } from '../playback/MediaSound.ts';
import { tellRestart } from '../playback/sounds.ts';
import { MUSIC_ID, musicOn } from './musicOn.ts';

/** Plays, levels or stops music in the sound of the two outputs. */
export function handleMusicAudioCommand(core: EngineCore, command: Unread<NdiMusicCommand>): true {
  const action = asText(command.action).toLowerCase();
  const routes = Array.isArray(command.routes) ? command.routes : [];
  for (const output of core.started ? [core.outputs.render1, core.outputs.render2] : []) {
    if (action === 'controls') {
      for (const track of musicOn(output)) track.setLevel(levelOf(command));
      continue;
    }
    const id = idOf(command);
    // Runs for outputs outside the routes too: a play sent to output 1 alone also takes the music
    // off output 2. A crossfade leaves other tracks in place to fade against the new one, and
    // retires only a track with the same id.
    for (const track of musicOn(output)) if (action !== 'crossfade' || track.id === id) retire(core, output, track.id);
    const isPlayed = (action === 'play' || action === 'crossfade') && routes.includes(output.id);
    if (isPlayed) play(core, output, id, command, action === 'crossfade');
    applyCaptureFrameRate(core, output);
  }
  core.emitStatus();
  return true;
}

/**
 * Ids without the music prefix all become one id, so such a track replaces the one before it.
 */
function idOf({ sourceId }: Unread<NdiMusicCommand>): string {
  const id = asText(sourceId).trim();
  return id.startsWith(MUSIC_ID) ? id : `${MUSIC_ID}file`;
}

/**
 * A missing gain counts as 0 and therefore as muted.
 */
function levelOf({ gain, muted }: Unread<NdiMusicCommand>) {
  const level = limited(gain, 0, 2, 0);
  return { gain: level, muted: muted === true || level === 0 };
}

/** Fades a track out under another id, so that a new one can have its own. */
function retire(core: EngineCore, output: NdiOutput, id: string): void {
  const track = output.sound.sources.get(id) as MediaSound;
  // Noted before the move: when the fade is over, `onEnded` writes under the retired id and leaves
  // this entry alone.
  output.musicEnds.set(id, 'takenOut');
  // Counted for the whole engine, so tracks that are still fading never share an id.
  core.retiredTracks += 1;
  track.moveTo(`${MUSIC_ID}retired-${core.retiredTracks}`);
  track.fadeOut(QUICK_FADE_SECONDS);
}

function play(
  core: EngineCore,
  output: NdiOutput,
  id: string,
  command: Unread<NdiMusicCommand>,
  crossfades: boolean,
): void {
  const { connectionId, path } = command;
  // whoever tells of a new one knows how the others ended
  output.musicEnds.clear();
  // The old tracks have already been retired by now, so a command without a usable file still ends
  // the music that was playing.
  if (!Number.isInteger(connectionId) || Number(connectionId) <= 0 || !asText(path).trim()) {
    output.musicEnds.set(id, 'noSound');
    return;
  }
  const name = asText(command.name) || 'Music Player';
  const track = {
    ...levelOf(command),
    connectionId: Number(connectionId),
    path: asText(path),
    name,
    trimStart: secondsOf(command.position),
    playbackDuration: secondsOf(command.duration),
    crossfadeSeconds: crossfades ? secondsOf(command.crossfadeSeconds) : 0,
  };
  // Needs its id to be free, which is why retiring comes first.
  new MediaSound(
    core,
    output,
    id,
    { command: track, at: clockNow() },
    {
      // no picture has to be waited for
      onReady: (sound) => {
        sound.playbackReady = true;
      },
      onEnded: (sound, end) => {
        output.musicEnds.set(sound.id, end);
        // A command sends the status itself when it is done; an end that comes on its own has to
        // be told here.
        if (end !== 'takenOut') core.emitStatus();
      },
      // True means that the sound is started again and only a restart is told; false means that
      // the rest is lost.
      onBrokeOff: (goesOn) => (goesOn ? tellRestart(core, output, name) : tellLoss(core, output, name)),
    },
  ).start();
}

function tellLoss(core: EngineCore, output: NdiOutput, name: string): void {
  core.diagnose({
    level: 'error',
    area: 'Media playback',
    code: 'MUSIC_BROKE_OFF',
    title: 'Music broke off',
    message: `${name} broke off on ${output.id}, and nothing more of it can be read.`,
    suggestion: 'Check that the file is still there and plays elsewhere.',
    details: { output: output.id, source: name },
  });
}
