import type { MediaClip } from '../../../shared/media.ts';
import type { Known } from '../../shared/media/catalogNames.ts';
import { fileKey } from '../../shared/media/files.ts';
import { nameOfFile } from '../../shared/media/shelf.ts';
import type { MusicState } from '../../shared/musicState.ts';

/** An output, or this computer's own speakers. */
export type Place = 1 | 2 | 'here';
export const PLACES: readonly Place[] = [1, 2, 'here'];

/** A file in the list; it can be there several times. */
export interface Track {
  key: string;
  connectionId: number;
  path: string;
  /** The library's entry of the file, which stays when that is moved; none as long as nobody knows. */
  entry?: number | undefined;
  /** Names the file on every computer. */
  mediaId: string;
  name: string;
  /** The source that it comes from. */
  from: string;
  /** 0 as long as nobody knows. */
  seconds: number;
  playedAt?: number;
  /** Why it can't be played. */
  problem?: string;
}

/** The track that is on, from the command that starts it to its last sound. */
export interface Playing {
  track: Track;
  sourceId: string;
  places: readonly Place[];
  /** Seconds into the track, and when that was so. */
  position: number;
  at: number;
  /** `coming` has no sound yet, `leaving` has been faded out by the operator. */
  phase: 'coming' | 'playing' | 'paused' | 'leaving';
  /** When the operator began to fade it out. */
  fadesSince?: number;
  /** What is heard until this one is. */
  before?: Playing | undefined;
}

export const isSounding = (now: Playing | null): now is Playing => now !== null && now.phase !== 'paused';

export const isOnAir = (now: Playing | null) => isSounding(now) && now.places.some((place) => place !== 'here');

/** Seconds into the track. */
export const positionOf = ({ position, at, phase }: Playing, time: number) =>
  phase === 'playing' || phase === 'leaving' ? position + (time - at) / 1000 : position;

/** What plays next: the chosen track, or, when that is on already, the one below it. Those that can't play are left out. */
export function nextOf(tracks: readonly Track[], chosen: string | null, now: Playing | null): Track | undefined {
  const at = tracks.findIndex(({ key }) => key === chosen);
  if (at < 0) return undefined;
  const isOn = now !== null && chosen === now.track.key;
  // Whoever chooses a track that failed wants it tried again.
  const canPlay = ({ key, path, problem }: Track) => path !== '' && (!problem || key === chosen);
  return tracks.slice(isOn ? at + 1 : at).find(canPlay);
}

/** So long a track can give way to the next one. */
export const crossfadeInto = ({ seconds }: Track, wanted: number) =>
  Math.max(0.05, seconds ? Math.min(wanted, seconds / 2) : wanted);

let last = 0;
export const newKey = () => `${Date.now().toString(36)}${(last++).toString(36)}`;

export function trackOf(file: MediaClip, known: Known, seconds = 0): Track {
  const { connectionId, path, mediaId = '', connectionName } = file;
  const name = nameOfFile(file, known).replace(/\.[a-z0-9]{2,4}$/i, '');
  const place = { connectionId, path, entry: known[fileKey(file)]?.id };
  return { key: newKey(), ...place, mediaId, name, from: connectionName, seconds: file.duration ?? seconds };
}

/** A message can't be as long as a list can. */
export const MOST_TOLD = 500;

/** What other pages and computers are told; there a file has another connection and path. */
export function stateOf(
  player: { tracks: readonly Track[]; chosen: string | null; now: Playing | null; gain: number },
  time: number,
): MusicState {
  const { tracks, now, gain } = player;
  const next = nextOf(tracks, player.chosen, now);
  return {
    now: now && {
      name: now.track.name,
      mediaId: now.track.mediaId,
      seconds: now.track.seconds,
      position: positionOf(now, time),
      isPaused: now.phase === 'paused',
      outputs: now.places.filter((place) => place !== 'here'),
      index: tracks.findIndex(({ key }) => key === now.track.key),
    },
    next: next ? tracks.indexOf(next) : -1,
    gain,
    tracks: tracks.slice(0, MOST_TOLD).map(({ name, from, seconds, mediaId, playedAt, problem }) => ({
      name,
      from,
      seconds,
      mediaId,
      ...(playedAt && { playedAt }),
      ...(problem && { problem }),
    })),
  };
}
