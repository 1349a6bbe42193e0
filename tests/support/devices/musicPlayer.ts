/*
 * Plays a music list by the clock alone and reports it to a server over one socket. Remote
 * commands and the end of a track both lead to `go`, which settles the position, applies the
 * change, sets the timer for the track's end anew and sends the state. The closures share
 * `playing` and `tracks`, so a new command should change the playback through `go` too, or the
 * timer and the listeners fall behind. Registration comes before the first state, and `close` ends
 * both timer and socket.
 */
import { EventEmitter } from 'node:events';
import { setTimeout as pause } from 'node:timers/promises';
import type { Socket } from 'socket.io-client';
import type { ListedTrack, MusicState } from '../../../app/pages/shared/musicState.ts';
import type { MusicAction, MusicEvents, MusicRequests } from '../../../app/shared/musicDevices.ts';
import { connectPage, registerAccount } from '../accounts.ts';

/** As long as somebody needs to get up and say yes. */
const getUp = () => pause(2000);

export interface MusicPlayer {
  /** What to enter for it in another player. */
  address: string;
  events: EventEmitter<{ told: [what: string] }>;
  close(): void;
}

const track = (name: string, seconds: number): ListedTrack => ({ name, from: 'Harbour', seconds, mediaId: '' });

/** A music player on another desktop's server. It makes no sound, but its list goes on, and it does what it is told. */
export async function startMusicPlayer(url: string, mayAnswer: () => Promise<unknown> = getUp): Promise<MusicPlayer> {
  const events: MusicPlayer['events'] = new EventEmitter();
  const { token } = await registerAccount(url, 'music@example.com');
  const page = (await connectPage(url, { token })) as Socket<MusicEvents, MusicRequests>;
  const tracks = [track('Low tide', 215), track('Regatta', 180), track('Harbour lights', 245)];
  const playing = { index: 0, gain: 1, isPaused: false, position: 0, since: performance.now() };
  let ending: NodeJS.Timeout | undefined;

  // `position` holds the seconds up to `since`, and only a playing track adds the time after it.
  // With position 10 and 5 seconds gone, this gives 15, or 10 when paused.
  const secondsIn = () => playing.position + (playing.isPaused ? 0 : (performance.now() - playing.since) / 1000);
  function go(change: Partial<typeof playing>): void {
    // `secondsIn` runs before anything is assigned, so the time so far counts under the old pause
    // flag. `change` comes last and can override the position.
    Object.assign(playing, { position: secondsIn(), since: performance.now() }, change);
    clearTimeout(ending);
    const left = tracks[playing.index]!.seconds - playing.position;
    // Seeking past the end leaves a negative rest, which becomes 0 and moves on to the next track
    // almost at once.
    if (!playing.isPaused) ending = setTimeout(() => goTo(playing.index + 1), Math.max(0, left) * 1000);
    tell();
  }
  // Wraps both ways: with three tracks, 3 gives 0 and -1 gives 2.
  const goTo = (index: number) => go({ index: (index + tracks.length) % tracks.length, position: 0, isPaused: false });
  function tell(): void {
    const { index, gain, isPaused } = playing;
    const now = { ...tracks[index]!, index, isPaused, position: secondsIn(), outputs: [1] };
    const state: MusicState = { now, next: (index + 1) % tracks.length, gain, tracks };
    page.emit('music:device-state', { ...state });
  }
  const obey: Partial<Record<MusicAction, (value: unknown) => void>> = {
    toggle: () => go({ isPaused: !playing.isPaused }),
    play: () => go({ isPaused: false }),
    pause: () => go({ isPaused: true }),
    next: () => goTo(playing.index + 1),
    previous: () => goTo(playing.index - 1),
    seek: (value) => go({ position: Number(value) || 0 }),
    volume: (value) => go({ gain: Number(value) || 0 }),
    'play-index': (value) => goTo(Number(value) || 0),
    'load-playlist': (value) => {
      if (!Array.isArray(value) || value.length === 0) return;
      // Replaced in place, because the other closures hold this same array.
      tracks.splice(
        0,
        tracks.length,
        ...(value as ListedTrack[]).map(({ name, seconds }) => track(name, seconds || 60)),
      );
      goTo(0);
    },
    state: tell,
  };

  page.on('music:remote-command', ({ action, value }) => {
    if (action !== 'state') events.emit('told', `${action} ${JSON.stringify(value ?? '').slice(0, 60)}`);
    obey[action]?.(value);
  });
  const register = () => page.emitWithAck('music:device-register', { deviceId: 'music', name: 'Music' });
  page.on('music:pair-request', async ({ name, address }, answer) => {
    await mayAnswer();
    answer({ accept: true });
    await register(); // the server has the yes by then
    events.emit('told', `${name} (${address}) may control it`);
  });
  await register();
  // An empty change starts the timer of the first track and sends the first state.
  go({});
  const close = () => {
    clearTimeout(ending);
    page.disconnect();
  };
  return { address: new URL(url).host, events, close };
}
