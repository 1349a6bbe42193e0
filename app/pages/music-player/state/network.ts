import { APPROVE_FIRST, type MusicAction, type MusicPairingRequest } from '../../../shared/musicDevices.ts';
import { desktop } from '../../shared/desktop.ts';
import { players } from '../../shared/musicPlayers.ts';
import type { ListedTrack } from '../../shared/musicState.ts';
import { openSocket } from '../../shared/socket.ts';
import { createStore } from '../../shared/store.ts';
import { MOST_TOLD } from '../model/tracks.ts';
import { player } from './player.ts';

interface Ask extends MusicPairingRequest {
  answer: (accept: boolean) => void;
}

interface Network {
  /** The player that is shown; null: this computer's own. */
  watched: string | null;
  /** The track of its list that was chosen here. */
  chosen: number | null;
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
  chosen: null,
  name: '',
  isOpen: false,
  asks: [],
  waiting: [],
  problem: '',
  entry: 'open',
});

export const socket = openSocket();
const ID = 'torva-music-device';
export const ownId = localStorage.getItem(ID) ?? Math.random().toString(36).slice(2);
localStorage.setItem(ID, ownId);

/** Only where the music is heard the page is a player; elsewhere it is a remote control. */
export const isPlayer = desktop !== undefined;

export const watch = (deviceId: string | null) => network.set({ watched: deviceId, chosen: null });

/** The track of the player that is shown which was chosen here, or comes next there. */
export function chosenThere(): number {
  const { watched, chosen } = network.get();
  return chosen ?? players.get().states[watched ?? '']?.next ?? -1;
}

export function chooseThereBy(step: number): void {
  const { tracks = [] } = players.get().states[network.get().watched ?? ''] ?? {};
  if (tracks.length) network.set({ chosen: Math.max(0, Math.min(chosenThere() + step, tracks.length - 1)) });
}

export function command(action: MusicAction, value?: unknown): void {
  const targetId = network.get().watched;
  if (targetId) socket.emit('music:device-command', { targetId, action, value });
}

export function sendList(): void {
  const tracks = player
    .get()
    .tracks.slice(0, MOST_TOLD)
    .map(({ name, from, seconds, mediaId }): ListedTrack => {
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
      // What the keys mean stays as it is: the operator goes there himself.
      network.set({ waiting: others(), ...('error' in answer && { problem: answer.error }) });
    });
  ask();
}
