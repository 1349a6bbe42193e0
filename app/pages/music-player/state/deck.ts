/*
 * Works out what the three keys say and do at this moment, either for the own player or for the
 * watched one. Nothing is stored: each call reads the stores again, so words and action belong to
 * the same state. The own keys call the playing functions directly, those for another computer
 * send commands.
 */
import { players } from '../../shared/musicPlayers.ts';
import { isSounding, nextOf } from '../model/tracks.ts';
import { chosenThere, command, network } from './network.ts';
import { fadeOut } from './now.ts';
import { player } from './player.ts';
import { playNext, playOrPause } from './playing.ts';

/** What a key does, in words, before it is pressed. */
export interface Key {
  title: string;
  says: string;
  /** The likely next step. */
  isGo?: boolean;
  /** Missing: it does nothing now. */
  act?: () => void;
}

/**
 * The order counts: the key listener takes F1, F2 and F3 as places 0, 1 and 2.
 */
export type Keys = [first: Key, out: Key, next: Key];

/** F1 to F3, for the player that is shown. */
export function keysOf(): Keys {
  const { watched } = network.get();
  return watched ? keysThere(watched) : keysHere();
}

function keysHere(): Keys {
  const { tracks, chosen, now, crossfade } = player.get();
  const next = nextOf(tracks, chosen, now);
  const nothing = tracks.length ? 'End of the list' : 'Nothing to play';
  const over = crossfade ? `, over ${crossfade} s` : '';
  // A track that is fading out counts as not on, so the first key offers Play with the next track
  // instead of Pause.
  const isOn = isSounding(now) && now.phase !== 'leaving';
  const track = now?.phase === 'paused' ? now.track : next;
  // Spreading an undefined track adds no act, which leaves the key without effect when there is
  // nothing to play.
  const first = isOn
    ? { title: 'Pause', says: now.track.name, act: playOrPause }
    : { title: 'Play', says: track?.name ?? nothing, isGo: true, ...(track && { act: playOrPause }) };
  // While a track is leaving, Out has no act, so a second press can't start another fade.
  const isLeaving = now?.phase === 'leaving';
  return [
    first,
    now && !isLeaving
      ? { title: 'Out', says: isOn ? `Fades in ${crossfade} s` : 'Ends the pause', act: fadeOut }
      : { title: 'Out', says: isLeaving ? 'Fades out' : 'Nothing plays' },
    next
      ? { title: 'Next', says: `${next.name}${isOn ? over : ''}`, isGo: isOn, act: playNext }
      : { title: 'Next', says: nothing },
  ];
}

function keysThere(watched: string): Keys {
  const { list, states } = players.get();
  const name = list.find(({ deviceId }) => deviceId === watched)?.name ?? 'the other computer';
  const state = states[watched];
  const isOn = state?.now && !state.now.isPaused;
  const at = chosenThere();
  // With nothing chosen and nothing next the place is -1, which gives undefined, and Next then has
  // no act.
  const next = state?.tracks[at];
  const canPlay = state?.now || next;
  return [
    isOn
      ? { title: 'Pause', says: `On ${name}`, act: () => command('toggle') }
      : { title: 'Play', says: `On ${name}`, isGo: true, ...(canPlay && { act: () => command('toggle') }) },
    { title: 'Out', says: `Only on ${name} itself` },
    next
      ? { title: 'Next', says: `${next.name}, on ${name}`, isGo: Boolean(isOn), act: () => playThere(at) }
      : { title: 'Next', says: state ? 'End of the list' : 'Not heard of yet' },
  ];
}

function playThere(at: number): void {
  // Clearing the choice lets the mark follow the next track that the player tells. The place was
  // handed in before, so the command still names the right one.
  network.set({ chosen: null });
  command('play-index', at);
}
