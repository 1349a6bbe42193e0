import type { Socket } from 'socket.io-client';
import {
  APPROVE_FIRST,
  type MusicAction,
  type MusicNodeInfo,
  type MusicPairingRequest,
} from '../../../shared/musicDevices.ts';
import { desk } from '../../controller/state/desk.ts';
import { library, openLibrary } from '../../controller/state/library.ts';
import { get } from '../../shared/api.ts';
import { desktop } from '../../shared/desktop.ts';
import { gather } from '../../shared/gather.ts';
import { followPlayers, type MusicSocket, players } from '../../shared/musicPlayers.ts';
import { type ListedTrack, readTrack } from '../../shared/musicState.ts';
import { openSocket } from '../../shared/socket.ts';
import { steady } from '../../shared/steady.ts';
import { createStore } from '../../shared/store.ts';
import { isSounding, stateOf, type Track } from '../model/tracks.ts';
import { player } from './player.ts';
import { pause, playFrom, playNext, playOrPause, playPrevious, setGain } from './playing.ts';
import { begin, end } from './start.ts';

interface Ask extends MusicPairingRequest {
  answer: (accept: boolean) => void;
}

interface Network {
  /** The player that is shown; null: this computer's own. */
  watched: string | null;
  /** The track of its list that was chosen here. */
  chosenThere: number | null;
  /** What others call this computer. */
  name: string;
  /** Players of other computers can be paired from here. */
  isOpen: boolean;
  asks: readonly Ask[];
  /** Where somebody there has to allow it. */
  waiting: readonly string[];
  /** What came of an address or a pairing. */
  problem: string;
  /** This page is a remote control, and whether the operator at the player has let it in. */
  entry: 'open' | 'asked' | 'refused';
}

export const network = createStore<Network>({
  watched: null,
  chosenThere: null,
  name: '',
  isOpen: false,
  asks: [],
  waiting: [],
  problem: '',
  entry: 'open',
});

export const socket: MusicSocket = openSocket();
const ID = 'torva-music-device';
export const ownId = localStorage.getItem(ID) ?? Math.random().toString(36).slice(2);
localStorage.setItem(ID, ownId);

/** Only where the music is heard the page is a player; elsewhere it is a remote control. */
export const isPlayer = desktop !== undefined;

export function joinNetwork(): void {
  followPlayers(socket);
  socket.on('connect', isPlayer ? register : askToEnter);
  socket.on('music:network-status', () => network.set({ isOpen: true }));
  socket.on('music:network-error', ({ error }) => desk.set({ notice: { text: error, problem: true } }));
  socket.on('music:remote-command', ({ action, value }) => obey(action, value));
  socket.on('music:pair-request', (asker, decide) => {
    const others = () => network.get().asks.filter(({ nodeId }) => nodeId !== asker.nodeId);
    const answer = (accept: boolean) => {
      decide({ accept });
      network.set({ asks: others() });
    };
    network.set({ asks: [...others(), { ...asker, answer }] });
  });
  // A track that has no sound yet would else count as one that can't be played, and the next would begin.
  (socket as Socket).on('clear:all', () => isSounding(player.get().now) && end());
  player.subscribe(publish);
}

async function register(): Promise<void> {
  const { name } = await get<Pick<MusicNodeInfo, 'name'>>('/api/music-network/info').catch(() => ({ name: '' }));
  network.set({ name });
  socket.emit('music:device-register', { deviceId: ownId, name, platform: navigator.platform });
  socket.emit('music:network-status');
  publish();
}

/** With an account everything is open; others need a yes at the player. */
async function askToEnter(): Promise<void> {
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

export const watch = (deviceId: string | null) => network.set({ watched: deviceId, chosenThere: null });

// ---- what others hear of this player, and tell it

const publish = gather(() => socket.emit('music:device-state', { ...stateOf(player.get(), steady()) }), 100);

function obey(action: MusicAction, value: unknown): void {
  const { now, tracks } = player.get();
  if (action === 'toggle' || (action === 'play' && (!now || now.phase === 'paused'))) playOrPause();
  else if (action === 'pause') pause();
  else if (action === 'next') playNext();
  else if (action === 'previous') playPrevious();
  else if (action === 'seek') playFrom(Number(value) || 0);
  else if (action === 'volume') setGain(Number(value) || 0);
  else if (action === 'play-index' && tracks[Number(value)]) begin(tracks[Number(value)]!);
  else if (action === 'load-playlist') void takeList(value);
  else if (action === 'state') publish();
}

/** What is on plays on; files that aren't here say so. */
async function takeList(value: unknown): Promise<void> {
  const told = Array.isArray(value) ? value.slice(0, MOST_TRACKS).map((track) => readTrack(Object(track))) : [];
  if (!told.length) return;
  await openLibrary();
  const files = Object.values(library.get().known);
  const tracks = told.map((track, index): Track => {
    const file = files.find(({ mediaId }) => mediaId === track.mediaId);
    const key = `${Date.now().toString(36)}-${index}`;
    const { name, from, seconds, mediaId } = track;
    const place = file ? { connectionId: file.connectionId, path: file.path } : { connectionId: 0, path: '' };
    return { key, name, from, seconds, mediaId, ...place, ...(!file && { problem: 'Not here' }) };
  });
  player.set({ tracks, chosen: tracks.find(({ problem }) => !problem)?.key ?? null });
}
const MOST_TRACKS = 500;

// ---- what this page tells others

export function command(action: MusicAction, value?: unknown): void {
  const targetId = network.get().watched;
  if (targetId) socket.emit('music:device-command', { targetId, action, value });
}

export function sendList(): void {
  const tracks = player.get().tracks.map(({ name, from, seconds, mediaId }): ListedTrack => {
    return { name, from, seconds, mediaId };
  });
  command('load-playlist', tracks);
}

export const addAddress = (address: string): Promise<boolean> =>
  new Promise((done) => {
    network.set({ problem: '' });
    socket.emit('music:network-add', { address }, (answer) => {
      if ('error' in answer) network.set({ problem: answer.error });
      done('targetId' in answer);
    });
  });

const ASK_AGAIN_MS = 15_000;

/** Asks until somebody there has allowed it, or it turns out that nobody can. */
export function pair(targetId: string): void {
  const others = () => network.get().waiting.filter((id) => id !== targetId);
  network.set({ waiting: [...others(), targetId], problem: '' });
  const ask = () =>
    socket.emit('music:network-connect', { targetId }, (answer) => {
      const isListed = players.get().list.some(({ deviceId }) => deviceId === targetId);
      if ('error' in answer && answer.error === APPROVE_FIRST && isListed) {
        setTimeout(ask, ASK_AGAIN_MS);
        return;
      }
      network.set({
        waiting: others(),
        ...('error' in answer ? { problem: answer.error } : { watched: targetId, chosenThere: null }),
      });
    });
  ask();
}
