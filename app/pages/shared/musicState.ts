import { recordOf } from '../../shared/looseValues.ts';

/** What a music player tells of itself, to the pages of its account and to paired computers. */
export interface MusicState {
  now: MusicNow | null;
  /** Places in `tracks`; -1 for none. */
  next: number;
  /** 0 to 2. */
  gain: number;
  tracks: ListedTrack[];
}

export interface MusicNow {
  name: string;
  mediaId: string;
  /** Of the whole track; 0 when nobody knows. */
  seconds: number;
  /** Seconds into the track when it was told. */
  position: number;
  isPaused: boolean;
  /** The outputs that it is heard on; none when only that computer plays it. */
  outputs: number[];
  index: number;
}

export interface ListedTrack {
  name: string;
  /** The media source that it comes from. */
  from: string;
  seconds: number;
  mediaId: string;
  playedAt?: number;
  problem?: string;
}

type Told = Record<string, unknown>;
const text = (value: unknown) => (typeof value === 'string' ? value : '');
const number = (value: unknown, other = 0) => (Number.isFinite(value) ? Number(value) : other);
const list = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);

/** Other computers may run another version. */
export function readMusicState(told: unknown): MusicState {
  const { now, next, gain, tracks } = recordOf(told);
  return {
    now: now ? readNow(recordOf(now)) : null,
    next: number(next, -1),
    gain: number(gain, 1),
    tracks: list(tracks).map(recordOf).map(readTrack),
  };
}

const readNow = ({ name, mediaId, seconds, position, isPaused, outputs, index }: Told): MusicNow => ({
  name: text(name),
  mediaId: text(mediaId),
  seconds: number(seconds),
  position: number(position),
  isPaused: isPaused === true,
  index: number(index, -1),
  outputs: list(outputs).filter((output) => typeof output === 'number'),
});

export const readTrack = ({ name, from, seconds, mediaId, playedAt, problem }: Told): ListedTrack => ({
  name: text(name),
  from: text(from),
  seconds: number(seconds),
  mediaId: text(mediaId),
  ...(number(playedAt) && { playedAt: number(playedAt) }),
  ...(text(problem) && { problem: text(problem) }),
});
