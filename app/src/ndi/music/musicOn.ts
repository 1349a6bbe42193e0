import type { NdiMusicTrack } from '../../../shared/music.ts';
import type { NdiMediaAudioSource } from '../media.ts';
import type { NdiOutput } from '../outputs.ts';
import { SECOND_BYTES } from '../sound/audioBlocks.ts';

/** How the ids of music begin; clips and sounds of the rundown have those of their rows. */
export const MUSIC_ID = 'torva-music-player-';

export const musicOn = (output: NdiOutput): NdiMediaAudioSource[] =>
  [...output.sound.sources.values()].filter(({ id }) => id.startsWith(MUSIC_ID));

/** What players and controllers are told of it. */
export const musicStatus = (output: NdiOutput): NdiMusicTrack[] =>
  musicOn(output).map(({ id, name, position, hasBegun, isLeaving, ended, breaksOff, buffer }) => ({
    sourceId: id,
    name,
    position,
    isHeard: hasBegun,
    isLeaving,
    left: ended ? buffer.length / SECOND_BYTES : null,
    breaksOff,
  }));
