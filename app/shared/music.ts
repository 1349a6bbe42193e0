/** What the music player tells the outputs (`controlNdiMusic` of the desktop's page bridge). Each command is whole. */
export interface NdiMusicCommand {
  /**
   * `play` ends every other track at once, `crossfade` when the new one has sound. `controls` sets the level of all
   * tracks, and everything else stops them.
   */
  action: 'play' | 'crossfade' | 'controls' | 'stop';
  /** Begins with `torva-music-player-`. Tracks that are heard together need one each. */
  sourceId?: string;
  /** The outputs that it plays on: `render1`, `render2`. */
  routes?: string[];
  /** 0 to 2; silent when missing. */
  gain?: number;
  muted?: boolean;
  connectionId?: number;
  /** As the source lists it (`MediaClip.path`). */
  path?: string;
  name?: string;
  /** Seconds into the track where it begins. */
  position?: number;
  /** Seconds that it plays; 0 or missing: to its end. */
  duration?: number;
  crossfadeSeconds?: number;
}

/** A track in the sound of an output, as the desktop's status tells it (`music` of each output); the newest is the last. */
export interface NdiMusicTrack {
  sourceId: string;
  name: string;
  /** Seconds into the file. */
  position: number;
  isHeard: boolean;
  /** Something else takes its place, or took it out: it fades. */
  isLeaving: boolean;
  /** Seconds until its end; null until the file has been read to there. */
  left: number | null;
  /** The rest of it can't be read: it ends before its time. */
  breaksOff: boolean;
}

/** How long a track is still heard that somebody stops, on the outputs and on the speakers. */
export const QUICK_FADE_SECONDS = 0.04;

/** A source that gives no sound for so long hangs: it holds up one track, on the outputs or on the speakers, not the list. */
export const LONGEST_WITHOUT_SOUND_MS = 10_000;

/** How a sound left an output: at its end, by somebody's doing, without ever having been one, or in the middle. */
export type SoundEnd = 'played' | 'takenOut' | 'noSound' | 'brokeOff';

/** How tracks ended, by their ids, since the last one began on that output (`musicEnds` of each output's status). */
export type MusicEnds = Record<string, SoundEnd>;
