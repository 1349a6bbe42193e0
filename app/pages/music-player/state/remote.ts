/*
 * Connects the player store to a socket, in both directions. Changes of the store go out gathered
 * as the state of this device, and commands that come in end in the same functions that play,
 * pause and set the gain here. A page that is no player registers too, but may first have to wait
 * for a yes. Requests to pair are kept in the network store until somebody answers them.
 */
import type { MusicAction, MusicNodeInfo } from '../../../shared/musicDevices.ts';
import { get } from '../../shared/api.ts';
import { gather } from '../../shared/gather.ts';
import { library, openLibrary } from '../../shared/media/library.ts';
import { followPlayers } from '../../shared/musicPlayers.ts';
import { readTrack } from '../../shared/musicState.ts';
import { say } from '../../shared/notices.ts';
import { steady } from '../../shared/steady.ts';
import { MOST_TOLD, newKey, stateOf, type Track } from '../model/tracks.ts';
import { isPlayer, network, ownId, socket } from './network.ts';
import { begin, pause, playFrom } from './now.ts';
import { player } from './player.ts';
import { playNext, playOrPause, playPrevious, setGain } from './playing.ts';

/** From here on others see this player and can tell it what to do; a page that is none becomes a remote control. */
export function joinNetwork(): void {
  followPlayers(socket);
  socket.on('connect', isPlayer ? register : askToEnter);
  socket.on('music:network-status', () => network.set({ isOpen: true }));
  socket.on('music:network-error', ({ error }) => say({ text: error, problem: true }));
  socket.on('music:remote-command', ({ action, value }) => obey(action, value));
  socket.on('music:pair-request', (asker, decide) => {
    // Read anew at each call, so an answer given late doesn't bring back requests that were
    // settled meanwhile. A second request from the same node replaces its first.
    const others = () => network.get().asks.filter(({ nodeId }) => nodeId !== asker.nodeId);
    const answer = (accept: boolean) => {
      decide({ accept });
      network.set({ asks: others() });
    };
    network.set({ asks: [...others(), { ...asker, answer }] });
  });
  player.subscribe(publish);
}

async function register(): Promise<void> {
  // Without a name the player still registers, with an empty one.
  const { name } = await get<Pick<MusicNodeInfo, 'name'>>('/api/music-network/info').catch(() => ({ name: '' }));
  network.set({ name });
  socket.emit('music:device-register', { deviceId: ownId, name, platform: navigator.platform });
  socket.emit('music:network-status');
  publish();
}

/** With an account everything is open; others need a yes at the player. */
async function askToEnter(): Promise<void> {
  // Any failure counts as having no account, and leads to the question below.
  const isKnown = await get('/api/auth/me').then(
    () => true,
    () => false,
  );
  if (isKnown) return;
  network.set({ entry: 'asked' });
  socket.emit('music:device-register', { deviceId: ownId, name: 'a browser' }, (answer) => {
    network.set({ entry: 'error' in answer ? 'refused' : 'open' });
    if ('ok' in answer) socket.emit('music:device-list');
  });
}

/**
 * The state is put together when the gathered call runs, so several quick changes go out as the
 * latest one.
 */
const publish = gather(() => socket.emit('music:device-state', { ...stateOf(player.get(), steady()) }), 100);

function obey(action: MusicAction, value: unknown): void {
  const { now, tracks } = player.get();
  // A play while a track sounds matches no branch and does nothing; passed on to playOrPause, it
  // would pause the music. Values come from outside: what is no number counts as 0 for seek and
  // volume, and finds no track for play-index. Tracks without a path are not begun.
  if (action === 'toggle' || (action === 'play' && (!now || now.phase === 'paused'))) playOrPause();
  else if (action === 'pause') pause();
  else if (action === 'next') playNext();
  else if (action === 'previous') playPrevious();
  else if (action === 'seek') playFrom(Number(value) || 0);
  else if (action === 'volume') setGain(Number(value) || 0);
  else if (action === 'play-index' && tracks[Number(value)]?.path) begin(tracks[Number(value)]!);
  else if (action === 'load-playlist') void takeList(value);
  else if (action === 'state') publish();
}

/** What is on plays on; files that aren't here say so. */
async function takeList(value: unknown): Promise<void> {
  // Object() turns null or a bare value into an object that readTrack can take. An empty or
  // unusable list leaves the present one as it is.
  const told = Array.isArray(value) ? value.slice(0, MOST_TOLD).map((track) => readTrack(Object(track))) : [];
  if (!told.length) return;
  await openLibrary();
  const files = Object.values(library.get().known);
  const tracks = told.map((track): Track => {
    // Without the first check, a track that has no mediaId could match a file that has none
    // either.
    const file = files.find(({ mediaId }) => track.mediaId && mediaId === track.mediaId);
    const { name, from, seconds, mediaId } = track;
    const { connectionId, path, id: entry } = file ?? { connectionId: 0, path: '' };
    const place = { connectionId, path, entry };
    return { key: newKey(), name, from, seconds, mediaId, ...place, ...(!file && { problem: 'Not here' }) };
  });
  // If the first of three tracks isn't here, the second is chosen; if none is, nothing is chosen.
  player.set({ tracks, chosen: tracks.find(({ problem }) => !problem)?.key ?? null });
}
