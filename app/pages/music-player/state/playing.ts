import { gather } from '../../shared/gather.ts';
import { steady } from '../../shared/steady.ts';
import { isSounding, nextOf, positionOf } from '../model/tracks.ts';
import { player } from './player.ts';
import { begin, end, tell } from './start.ts';

export function playOrPause(): void {
  const { now, tracks, chosen } = player.get();
  const track = nextOf(tracks, chosen, null);
  if (isSounding(now) && now.phase !== 'leaving') pause();
  else if (now?.phase === 'paused') begin(now.track, { position: now.position });
  else if (track) begin(track);
}

/** The outputs know no pause: the track ends here and begins there again. */
export function pause(): void {
  const { now } = player.get();
  if (!isSounding(now)) return;
  player.set({ now: { ...now, position: positionOf(now, steady()), phase: 'paused' } });
  tell({ action: 'stop' });
}

export function playNext(): void {
  const { now, tracks, chosen } = player.get();
  const track = nextOf(tracks, chosen, now);
  if (track) begin(track);
}

/** From its beginning, or the one before when that has only begun. */
export function playPrevious(): void {
  const { now, tracks } = player.get();
  if (!now) return;
  const at = tracks.findIndex(({ key }) => key === now.track.key);
  const isEarly = positionOf(now, steady()) < EARLY_SECONDS;
  begin((isEarly && tracks[at - 1]) || now.track);
}
const EARLY_SECONDS = 3;

export function playFrom(seconds: number): void {
  const { now } = player.get();
  if (!now) return;
  const position = Math.max(0, Math.min(seconds, now.track.seconds || seconds));
  if (now.phase === 'paused') player.set({ now: { ...now, position } });
  else begin(now.track, { position, over: JUMP_SECONDS, places: now.places });
}
const JUMP_SECONDS = 0.2;

/** A fader moves more often than anybody hears. */
const tellLevel = gather(() => {
  const { now, gain } = player.get();
  if (isSounding(now) && now.phase !== 'leaving') tell({ action: 'controls', gain });
}, 50);

export function setGain(gain: number): void {
  player.set({ gain: Math.max(0, Math.min(gain, 2)) });
  tellLevel();
}

const STEP_MS = 100;
/** The outputs mix so far ahead. */
const SILENT_MS = 500;

/** The level goes down first: what is stopped fades for a moment only. */
export async function fadeOut(): Promise<void> {
  const { now, crossfade, gain } = player.get();
  if (!now) return;
  if (now.phase === 'paused') return end();
  const seconds = Math.max(crossfade, 0.2);
  player.set({ now: { ...now, position: positionOf(now, steady()), at: steady(), phase: 'leaving' } });
  const isLeaving = () => player.get().now?.phase === 'leaving';
  const from = steady();
  for (let share = 1; share > 0; ) {
    await pauseFor(STEP_MS);
    if (!isLeaving()) return;
    share = Math.max(0, 1 - (steady() - from) / 1000 / seconds);
    tell({ action: 'controls', gain: gain * share });
  }
  await pauseFor(SILENT_MS);
  if (!isLeaving()) return;
  tell({ action: 'stop' });
  end();
}

export const pauseFor = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));
