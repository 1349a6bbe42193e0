import type { NdiMusicTrack } from '../../../shared/music.ts';
import { desktop, type NdiStatus } from '../../shared/desktop.ts';
import { steady } from '../../shared/steady.ts';
import { crossfadeInto, isSounding, nextOf, type Place, type Playing, positionOf } from '../model/tracks.ts';
import { changeTrack, player } from './player.ts';
import { fadeOut, pauseFor } from './playing.ts';
import { tracksHere } from './speakers.ts';
import { begin, end, isUntold, tell } from './start.ts';

/** Until the first one has told, so long passes between the command and the first sound. */
let lead = 0.4;

const LOOK_MS = 200;
/** What the clock here and the sound there may differ by before the clock is set. */
const TOLERANCE_MS = 250;
/** A track that is over at most so long before or after its time has ended by itself. */
const END_SECONDS = 1.5;
/** A source that hangs holds up one track, not the list. */
const PATIENCE_MS = 10_000;
/** After so long without this page nobody expects the list to go on. */
const ABSENCE_SECONDS = 5;
const BROKE_OFF = 'Broke off';
let due: { sourceId: string; timer: ReturnType<typeof setTimeout> } | undefined;

/** Follows the sound itself, also one that began before this page was loaded. */
export async function followMusic(): Promise<never> {
  const { now } = player.get();
  // Speakers fall silent with their page.
  if (isSounding(now) && now.places.every((place) => place === 'here')) {
    begin(now.track, { position: positionOf(now, steady()), places: now.places });
  } else if (now?.phase === 'leaving') void fadeOut();
  for (;;) {
    if (isSounding(player.get().now)) await look();
    await pauseFor(LOOK_MS);
  }
}

async function look(): Promise<void> {
  const status = await desktop?.getNdiStatus().catch(() => undefined); // the desktop is just ending
  if (status || !desktop) compare(status);
}

function compare(status: NdiStatus | undefined): void {
  const { now } = player.get();
  if (!isSounding(now) || isUntold(now)) return;
  const sounds = now.places.flatMap((place) => {
    const track = soundsOn(place, status).find(({ sourceId }) => sourceId === now.sourceId);
    return track ? [{ place, track }] : [];
  });
  // A clip has it fade on its own output only.
  const staying = sounds.filter(({ track }) => !track.isLeaving || now.phase === 'leaving');
  const heard = staying.find(({ track }) => track.isHeard);
  const isLostOn = (place: Place) => outputAt(place, status)?.lostMusic === now.sourceId;
  const isTakenOut = now.places.some((place) => outputAt(place, status)?.takenOutUnheard === now.sourceId);
  const isSilent = now.phase === 'coming' && !heard && steady() - now.at > PATIENCE_MS;
  if (!staying.length && (sounds.length || isTakenOut)) end();
  else if (!sounds.length || isSilent) ended(now, now.places.some(isLostOn));
  else {
    const still = { ...now, places: staying.map(({ place }) => place) };
    if (still.places.length < now.places.length) player.set({ now: still });
    if (heard) follow(still, heard.track, isLostOn(heard.place));
  }
}

const outputAt = (place: Place, status: NdiStatus | undefined) => status?.outputs[`render${place}`];

const soundsOn = (place: Place, status: NdiStatus | undefined): readonly NdiMusicTrack[] =>
  place === 'here' ? tracksHere() : (outputAt(place, status)?.music ?? []);

function follow(now: Playing, { position, left: rest }: NdiMusicTrack, isLost: boolean): void {
  const time = steady();
  const isFirst = now.phase === 'coming';
  if (isFirst) lead = Math.min(3, Math.max(0.1, (time - now.at) / 1000 - (position - now.position)));
  if (isFirst || Math.abs(positionOf(now, time) - position) * 1000 > TOLERANCE_MS) {
    player.set({ now: { ...now, position, at: time, phase: isFirst ? 'playing' : now.phase } });
  }
  // How long a track really is only its end tells.
  const { track } = now;
  const seconds = rest === null ? track.seconds : position + rest;
  if (isLost) changeTrack(track.key, { problem: BROKE_OFF });
  else if (rest !== null && Math.abs(seconds - track.seconds) > 1) changeTrack(track.key, { seconds });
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
  const goOn = async () => {
    await look(); // a clip may just have begun to fade it out
    const { now: on } = player.get();
    const after = nextOf(player.get().tracks, player.get().chosen, on);
    if (after && on?.sourceId === sourceId && on.phase === 'playing') begin(after, { places: on.places });
  };
  due = { sourceId, timer: setTimeout(goOn, wait) };
}

/** It is no longer among the sounds: it was played to its end, broke off or never had one, or somebody took it out. */
function ended(now: Playing, isLost: boolean): void {
  const { track, phase } = now;
  const over = track.seconds ? positionOf(now, steady()) - track.seconds : Number.NEGATIVE_INFINITY;
  if (phase === 'coming' || isLost) changeTrack(track.key, { problem: isLost ? BROKE_OFF : 'No sound' });
  const isOver = isLost || (over > -END_SECONDS && over < ABSENCE_SECONDS);
  const isByItself = phase === 'coming' || (phase === 'playing' && isOver);
  const { tracks, chosen } = player.get();
  const next = isByItself ? nextOf(tracks, chosen, now) : undefined;
  // One that is still awaited makes room for the next, and what is heard meanwhile goes on until then.
  if (!next || phase !== 'coming') stop();
  if (next) begin(next, { places: now.places });
}

function stop(): void {
  tell({ action: 'stop' });
  end();
}
