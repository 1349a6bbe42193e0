import type { NdiMusicCommand } from '../../../shared/music.ts';
import { attempt } from '../../controller/state/desk.ts';
import { desktop } from '../../shared/desktop.ts';
import { steady } from '../../shared/steady.ts';
import { crossfadeInto, isSounding, type Place, type Playing, type Track } from '../model/tracks.ts';
import { changeTrack, player } from './player.ts';
import { tellSpeakers } from './speakers.ts';

let untold = '';

/** Its command is still under way, so no status can know of it. */
export const isUntold = ({ sourceId }: Playing) => untold === sourceId;

interface Beginning {
  /** Seconds into the track. */
  position?: number;
  /** Seconds of the crossfade. */
  over?: number;
  /** Where; without them where the operator wants the next one. */
  places?: readonly Place[];
}

export function begin(track: Track, { position = 0, ...how }: Beginning = {}): void {
  const { now, tracks, gain, crossfade } = player.get();
  const { over = crossfade, places = player.get().places } = how;
  // A crossfade would leave the old track on an output that the new one doesn't take.
  const isFollowing = isSounding(now) && now.places.every((place) => places.includes(place));
  // Two that are heard together need two ids; one that has no sound yet makes room.
  const isInPlace = isFollowing && now.phase === 'coming';
  const sourceId = isInPlace ? now.sourceId : `torva-music-player-${track.key}-${Date.now().toString(36)}`;
  const below = tracks[tracks.findIndex(({ key }) => key === track.key) + 1] ?? track;
  if (now && now.track.key !== track.key) leave(now);
  untold = sourceId;
  player.set({
    now: { track, sourceId, places, position, at: steady(), phase: 'coming' },
    ...(now?.track.key !== track.key && { chosen: below.key }),
  });
  const { connectionId, path, name } = track;
  tell({
    ...{ action: isFollowing ? 'crossfade' : 'play', sourceId, connectionId, path, name, position, gain },
    ...(isFollowing && { crossfadeSeconds: crossfadeInto(track, over) }),
  });
}

const leave = ({ track, phase }: Playing) => phase !== 'coming' && changeTrack(track.key, { playedAt: Date.now() });

export function tell(command: Omit<NdiMusicCommand, 'routes'>): void {
  const places = player.get().now?.places ?? [];
  tellSpeakers(command, places.includes('here'));
  const routes = places.filter((place) => place !== 'here').map((output) => `render${output}`);
  const sent = attempt('The music on the outputs did not change', async () =>
    desktop?.controlNdiMusic({ ...command, routes }),
  );
  void sent.then(() => {
    if (untold === command.sourceId) untold = '';
  });
}

/** Nothing is on any more. */
export function end(): void {
  const { now } = player.get();
  if (now) leave(now);
  player.set({ now: null });
}
