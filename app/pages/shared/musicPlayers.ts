import type { MusicDeviceListItem } from '../../shared/musicDevices.ts';
import { type MusicState, readMusicState } from './musicState.ts';
import type { HubSocket } from './socket.ts';
import { steady } from './steady.ts';
import { createStore } from './store.ts';

/** What a player told, and when it came. */
export interface Heard extends MusicState {
  at: number;
}

interface Players {
  list: readonly MusicDeviceListItem[];
  /** By device. */
  states: Readonly<Record<string, Heard>>;
}

/** The music players of this account, and those of other computers that are near. */
export const players = createStore<Players>({ list: [], states: {} });

/** Asks each new player what it does; from then on it tells. */
export function followPlayers(socket: HubSocket): void {
  const known = new Set<string>();
  socket.on('music:devices', (list) => {
    const { states } = players.get();
    const open = list.filter(({ network, paired }) => !network || paired).map(({ deviceId }) => deviceId);
    players.set({ list, states: Object.fromEntries(Object.entries(states).filter(([id]) => open.includes(id))) });
    for (const id of known) if (!open.includes(id)) known.delete(id);
    for (const targetId of open) {
      if (known.has(targetId)) continue;
      known.add(targetId);
      socket.emit('music:device-command', { targetId, action: 'state' });
    }
  });
  socket.on('music:remote-state', ({ deviceId, ...told }) => {
    const state = { ...readMusicState(told), at: steady() };
    players.set({ states: { ...players.get().states, [deviceId]: state } });
  });
  socket.on('connect', () => {
    known.clear();
    socket.emit('music:device-list');
  });
}

/** Seconds into the track by now, and how many are left; null when nobody knows. */
export function timesOf({ now, at }: Heard, time: number): { position: number; left: number | null } {
  if (!now) return { position: 0, left: null };
  // a time that is shown in steps may be a moment behind
  const passed = now.position + (now.isPaused ? 0 : Math.max(0, time - at) / 1000);
  const position = now.seconds ? Math.min(passed, now.seconds) : passed;
  return { position, left: now.seconds ? now.seconds - position : null };
}
