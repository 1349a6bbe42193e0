import type { NdiMediaAudioSource } from '../media.ts';
import type { NdiOutput } from '../outputs.ts';

/** How the ids of music begin; clips and sounds of the rundown have those of their rows. */
export const MUSIC_ID = 'torva-music-player-';

export const musicOn = (output: NdiOutput): NdiMediaAudioSource[] =>
  [...output.audioSources.values()].filter(({ id }) => id.startsWith(MUSIC_ID));
