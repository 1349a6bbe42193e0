/*
 * Turns play, pause, next, previous and gain into calls of begin, pause and tell. What happens
 * depends on the player store at the moment of the call. A gain is stored at once, and the places
 * hear of it gathered.
 */
import { gather } from '../../shared/gather.ts';
import { steady } from '../../shared/steady.ts';
import { isSounding, nextOf, positionOf } from '../model/tracks.ts';
import { begin, pause } from './now.ts';
import { tell } from './places.ts';
import { nextTrack, player } from './player.ts';

export function playOrPause(): void {
  const { now, tracks, chosen } = player.get();
  const track = nextOf(tracks, chosen, null);
  // A track that is already leaving is not paused: the key begins the next one instead.
  if (isSounding(now) && now.phase !== 'leaving') pause();
  else if (now?.phase === 'paused') begin(now.track, { position: now.position });
  else if (track) begin(track);
}

export function playNext(): void {
  const track = nextTrack();
  if (track) begin(track);
}

/** From its beginning, or the one before when that has only begun. */
export function playPrevious(): void {
  const { now, tracks } = player.get();
  if (!now) return;
  const at = tracks.findIndex(({ key }) => key === now.track.key);
  const isEarly = positionOf(now, steady()) < EARLY_SECONDS;
  // Two seconds in, the track above begins; forty seconds in, or at the top of the list, the same
  // one starts over.
  begin((isEarly && tracks[at - 1]) || now.track);
}
const EARLY_SECONDS = 3;

/** A fader moves more often than anybody hears. */
const tellLevel = gather(() => {
  const { now, gain } = player.get();
  if (isSounding(now) && now.phase !== 'leaving') void tell({ action: 'controls', gain }, now.places);
}, 50);

export function setGain(gain: number): void {
  player.set({ gain: Math.max(0, Math.min(gain, 2)) });
  tellLevel();
}
