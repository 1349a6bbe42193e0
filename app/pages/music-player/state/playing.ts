import type { NdiMusicCommand, NdiMusicTrack } from '../../../shared/music.ts';
import { attempt } from '../../controller/state/desk.ts';
import { desktop, type NdiStatus } from '../../shared/desktop.ts';
import { gather } from '../../shared/gather.ts';
import { steady } from '../../shared/steady.ts';
import { crossfadeInto, isSounding, nextOf, type Playing, positionOf, type Track } from '../model/tracks.ts';
import { changeTrack, player } from './player.ts';
import { tellSpeakers, tracksHere } from './speakers.ts';

// ---- what the keys do

export function playOrPause(): void {
  const { now, tracks, chosen } = player.get();
  const track = nextOf(tracks, chosen, null);
  if (isSounding(now) && now.phase !== 'leaving') pause();
  else if (now?.phase === 'paused') begin(now.track, now.position);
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
  else begin(now.track, position, JUMP_SECONDS);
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

// ---- from one track to the next

/** Until the first one has told, so long passes between the command and the first sound. */
let lead = 0.4;
let begunAt = 0;
/** Its command is still under way, so no status can know of it. */
let untold = '';

export function begin(track: Track, position = 0, over = player.get().crossfade): void {
  const { now, places, tracks, gain } = player.get();
  // A crossfade would leave the old track on an output that the new one doesn't take.
  const isFollowing = isSounding(now) && now.places.every((place) => places.includes(place));
  // Two that are heard together need two ids; one that has no sound yet makes room.
  const isInPlace = isFollowing && now.phase === 'coming';
  const sourceId = isInPlace ? now.sourceId : `torva-music-player-${track.key}-${Date.now().toString(36)}`;
  const below = tracks[tracks.findIndex(({ key }) => key === track.key) + 1] ?? track;
  if (now && now.track.key !== track.key) left(now);
  begunAt = steady();
  untold = sourceId;
  player.set({
    now: { track, sourceId, places, position, at: begunAt, phase: 'coming' },
    ...(now?.track.key !== track.key && { chosen: below.key }),
  });
  const { connectionId, path, name } = track;
  tell({
    ...{ action: isFollowing ? 'crossfade' : 'play', sourceId, connectionId, path, name, position, gain },
    ...(isFollowing && { crossfadeSeconds: crossfadeInto(track, over) }),
  });
}

const left = ({ track, phase }: Playing) => phase !== 'coming' && changeTrack(track.key, { playedAt: Date.now() });

function tell(command: Omit<NdiMusicCommand, 'routes'>): void {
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

// ---- out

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

const pauseFor = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

function end(): void {
  const { now } = player.get();
  if (now) left(now);
  player.set({ now: null });
}

// ---- what the outputs tell

const LOOK_MS = 200;
/** What the clock here and the sound there may differ by before the clock is set. */
const TOLERANCE_MS = 250;
/** A track that is over at most so long before or after its time has ended by itself. */
const END_SECONDS = 1.5;
/** A source that hangs holds up one track, not the list. */
const PATIENCE_MS = 10_000;
/** After so long without this page nobody expects the list to go on. */
const ABSENCE_SECONDS = 5;
let due: { sourceId: string; timer: ReturnType<typeof setTimeout> } | undefined;

/** Follows the sound itself, also one that began before this page was loaded. */
export async function followMusic(): Promise<never> {
  const { now } = player.get();
  // Speakers fall silent with their page.
  if (isSounding(now) && now.places.every((place) => place === 'here')) {
    begin(now.track, positionOf(now, steady()));
  } else if (now?.phase === 'leaving') void fadeOut();
  for (;;) {
    if (isSounding(player.get().now)) {
      const status = await desktop?.getNdiStatus().catch(() => undefined); // the desktop is just ending
      if (status || !desktop) compare(status);
    }
    await pauseFor(LOOK_MS);
  }
}

function compare(status: NdiStatus | undefined): void {
  const { now } = player.get();
  if (!isSounding(now) || untold === now.sourceId) return;
  const heard = soundsOf(now, status).find(({ sourceId }) => sourceId === now.sourceId);
  const isSilent = now.phase === 'coming' && !heard?.isHeard && steady() - now.at > PATIENCE_MS;
  if (!heard || isSilent) ended(now);
  else if (heard.isLeaving && now.phase !== 'leaving') end();
  else if (heard.isHeard) follow(now, heard);
}

function soundsOf({ places: [place] }: Playing, status: NdiStatus | undefined): NdiMusicTrack[] {
  return place === 'here' ? tracksHere() : (status?.outputs[`render${place}`]?.music ?? []);
}

function follow(now: Playing, { position, left: rest }: NdiMusicTrack): void {
  const time = steady();
  const isFirst = now.phase === 'coming';
  if (isFirst) lead = Math.min(3, Math.max(0.1, (time - begunAt) / 1000 - (position - now.position)));
  if (isFirst || Math.abs(positionOf(now, time) - position) * 1000 > TOLERANCE_MS) {
    player.set({ now: { ...now, position, at: time, phase: isFirst ? 'playing' : now.phase } });
  }
  // How long a track really is only its end tells.
  const { track } = now;
  const seconds = rest === null ? track.seconds : position + rest;
  if (rest !== null && Math.abs(seconds - track.seconds) > 1) changeTrack(track.key, { seconds });
  if (seconds && now.phase !== 'leaving') goOnInTime(now, seconds - position);
}

/** A busy computer is late; and the end of a fade is hardly heard. */
const marginOf = (fade: number) => Math.min(0.5, fade / 4);

/** The next track begins to sound when this one has as much left as the crossfade takes. */
function goOnInTime({ sourceId, track }: Playing, rest: number): void {
  const { tracks, chosen, now, crossfade } = player.get();
  const next = nextOf(tracks, chosen, now);
  const fade = next ? Math.min(crossfadeInto(next, crossfade), crossfadeInto(track, crossfade)) : 0;
  const wait = (rest - fade - marginOf(fade) - lead) * 1000;
  if (!next || wait > 2 * LOOK_MS || due?.sourceId === sourceId) return;
  clearTimeout(due?.timer);
  const goOn = () => {
    const { now: on } = player.get();
    if (on?.sourceId === sourceId && on.phase === 'playing') playNext();
  };
  due = { sourceId, timer: setTimeout(goOn, wait) };
}

/** It is no longer among the sounds: it was played to its end, or somebody took it out, or it never had one. */
function ended(now: Playing): void {
  const { track, phase } = now;
  const over = track.seconds ? positionOf(now, steady()) - track.seconds : Number.NEGATIVE_INFINITY;
  if (phase === 'coming') changeTrack(track.key, { problem: 'No sound' });
  const isByItself = phase === 'coming' || (phase === 'playing' && over > -END_SECONDS && over < ABSENCE_SECONDS);
  const { tracks, chosen } = player.get();
  const next = isByItself ? nextOf(tracks, chosen, now) : undefined;
  end();
  if (next) begin(next);
}
