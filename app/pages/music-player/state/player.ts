import { createKeptStore } from '../../shared/store.ts';
import { isSounding, nextOf, type Place, type Playing, type Track } from '../model/tracks.ts';

interface Player {
  tracks: readonly Track[];
  /** The key of the track that the operator has chosen, or that comes next by itself. */
  chosen: string | null;
  /** Where the next track plays. */
  places: readonly Place[];
  /** Seconds. */
  crossfade: number;
  /** 0 to 2. */
  gain: number;
  now: Playing | null;
}

const FIRST: Player = { tracks: [], chosen: null, places: [1], crossfade: 3, gain: 1, now: null };

/** The list, and what is on: it outlasts the page, as the music does. */
export const player = createKeptStore<Player>('torva-music', FIRST);

/** What plays next by itself, or by its key. */
export function nextTrack(): Track | undefined {
  const { tracks, chosen, now } = player.get();
  return nextOf(tracks, chosen, now);
}

export const choose = (key: string) => player.set({ chosen: key });

export function chooseBy(step: number): void {
  const { tracks, chosen } = player.get();
  const at = tracks.findIndex(({ key }) => key === chosen) + step;
  const next = tracks[Math.max(0, Math.min(at, tracks.length - 1))];
  if (next) choose(next.key);
}

/** Below the chosen track, or at the end. */
export function addTracks(added: readonly Track[], before?: string): void {
  const { tracks, chosen, now } = player.get();
  const at = tracks.findIndex(({ key }) => key === before);
  const place = at < 0 ? tracks.length : at;
  const isWaiting = !tracks.some(({ key }) => key === chosen) && !isSounding(now);
  player.set({ tracks: tracks.toSpliced(place, 0, ...added), ...(isWaiting && { chosen: added[0]?.key ?? null }) });
}

export function changeTrack(key: string, change: Partial<Track>): void {
  const { tracks, now } = player.get();
  const changed = (track: Track) => (track.key === key ? { ...track, ...change } : track);
  player.set({ tracks: tracks.map(changed), now: now && { ...now, track: changed(now.track) } });
}

/** What is on stays. */
export function removeTrack(key: string | null): void {
  const { tracks, chosen, now } = player.get();
  const at = tracks.findIndex((track) => track.key === key);
  if (at < 0 || key === now?.track.key) return;
  const left = tracks.toSpliced(at, 1);
  player.set({ tracks: left, ...(chosen === key && { chosen: (left[at] ?? left.at(-1))?.key ?? null }) });
}

export function moveTrack(key: string, before: string | undefined): void {
  const { tracks } = player.get();
  const track = tracks.find((each) => each.key === key);
  if (!track || key === before) return;
  const others = tracks.filter((each) => each !== track);
  const at = others.findIndex((each) => each.key === before);
  player.set({ tracks: others.toSpliced(at < 0 ? others.length : at, 0, track) });
}

export function moveChosen(step: -1 | 1): void {
  const { tracks, chosen } = player.get();
  const at = tracks.findIndex(({ key }) => key === chosen);
  if (chosen && tracks[at + step]) moveTrack(chosen, tracks[step < 0 ? at - 1 : at + 2]?.key);
}

/** One place at least stays. */
export function togglePlace(place: Place): void {
  const { places } = player.get();
  const others = places.filter((each) => each !== place);
  if (others.length === places.length) player.set({ places: [...places, place] });
  else if (others.length) player.set({ places: others });
}
