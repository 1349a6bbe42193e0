import type { NdiMusicTrack, SoundEnd } from '../../../shared/music.ts';
import { readLength } from '../../shared/media/lengths.ts';
import { say } from '../../shared/notices.ts';
import { sleep } from '../../shared/sleep.ts';
import { steady } from '../../shared/steady.ts';
import {
  crossfadeInto,
  isSounding,
  newKey,
  type Place,
  type Playing,
  positionOf,
  type Track,
} from '../model/tracks.ts';
import { ask, type News, newsOf, tell } from './places.ts';
import { changeTrack, nextTrack, player } from './player.ts';
import { tellSpeakers } from './speakers.ts';

// What plays now, and all that changes it: what the operator wants, and what outputs and speakers tell.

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
  // What has no sound yet makes room at once; what is heard meanwhile goes on until the new one is.
  if (isFollowing && now.phase === 'coming') void tell({ action: 'crossfade', sourceId: now.sourceId }, []);
  const sourceId = `torva-music-player-${newKey()}`;
  const below = tracks[tracks.findIndex(({ key }) => key === track.key) + 1] ?? track;
  if (now && now.track.key !== track.key) leave(now);
  const before = isFollowing ? heardOf(now) : undefined;
  player.set({
    now: { track, sourceId, places, position, at: steady(), phase: 'coming', before },
    ...(now?.track.key !== track.key && { chosen: below.key }),
  });
  const { connectionId, path, name } = track;
  const command = {
    ...({ action: isFollowing ? 'crossfade' : 'play', sourceId, connectionId, path, name, position, gain } as const),
    ...(isFollowing && { crossfadeSeconds: crossfadeInto(track, over) }),
  };
  void tell(command, places).then(async () => {
    if (await isLost(sourceId)) say({ text: 'The outputs are off: nothing is heard.', problem: true });
  });
  // the next one comes by this length, and the file may be another since it was added
  void readLength(track).then((seconds) => seconds && changeTrack(track.key, { seconds }));
}

/** What goes on if the next one never comes. */
function heardOf(now: Playing): Playing | undefined {
  if (now.phase === 'coming') return now.before;
  return now.phase === 'playing' ? now : undefined;
}

const leave = ({ track, phase }: Playing) => phase !== 'coming' && changeTrack(track.key, { playedAt: Date.now() });

/** Nothing is on any more. */
function end(): void {
  const { now } = player.get();
  if (now) leave(now);
  player.set({ now: null });
}

function stop(): void {
  void tell({ action: 'stop' }, player.get().now?.places ?? []);
  end();
}

/** The outputs know no pause: the track ends here and begins there again. */
export function pause(): void {
  const { now } = player.get();
  if (!isSounding(now)) return;
  player.set({ now: { ...now, position: positionOf(now, steady()), phase: 'paused' } });
  void tell({ action: 'stop' }, now.places);
}

export function playFrom(seconds: number): void {
  const { now } = player.get();
  if (!now) return;
  // from its very end a track would have no sound
  const last = now.track.seconds ? now.track.seconds - LEAST_SECONDS : seconds;
  const position = Math.max(0, Math.min(seconds, last));
  if (now.phase === 'paused') player.set({ now: { ...now, position } });
  else begin(now.track, { position, over: JUMP_SECONDS, places: now.places });
}
const JUMP_SECONDS = 0.2;
const LEAST_SECONDS = 1;

const STEP_MS = 100;
/** The outputs mix so far ahead. */
const SILENT_MS = 500;

/** The level goes down first: what is stopped fades for a moment only. */
export async function fadeOut(): Promise<void> {
  const { now, crossfade, gain } = player.get();
  if (!now) return;
  if (now.phase === 'paused') return end();
  const seconds = Math.max(crossfade, 0.2);
  // One that was under way when the page was loaded again goes on.
  const { fadesSince = steady() } = now;
  player.set({ now: { ...now, position: positionOf(now, steady()), at: steady(), phase: 'leaving', fadesSince } });
  const isLeaving = () => player.get().now?.phase === 'leaving';
  for (let share = 1; share > 0; ) {
    await sleep(STEP_MS);
    if (!isLeaving()) return;
    share = Math.max(0, 1 - (steady() - fadesSince) / 1000 / seconds);
    void tell({ action: 'controls', gain: gain * share }, now.places);
  }
  await sleep(SILENT_MS);
  if (isLeaving()) stop();
}

/** Finds the music as it is when the page is loaded again. Nobody expects it to go on after a longer absence. */
export async function takeUp(isSoonBack: boolean): Promise<void> {
  const { now, gain } = player.get();
  if (!isSounding(now)) return;
  // speakers fall silent with their page
  if (isSoonBack && now.places.includes('here') && now.phase !== 'leaving') {
    const { sourceId, track } = now;
    const { connectionId, path, name } = track;
    const position = positionOf(now, steady());
    tellSpeakers({ action: 'play', sourceId, connectionId, path, name, position, gain }, true);
  }
  if (await isLost(now.sourceId)) return;
  const isStillOn = now.places.some((place) => newsOf(place, now.sourceId).track);
  if (!isStillOn && !isSoonBack) end();
  else if (now.phase === 'leaving') void fadeOut();
}

/** Outputs know a track from its command on. Those that don't are off, or began anew, and it has ended there. */
async function isLost(sourceId: string): Promise<boolean> {
  if (!(await ask())) return false;
  const { now } = player.get();
  if (!isSounding(now) || now.sourceId !== sourceId) return false;
  const known = now.places.filter((place) => {
    const { track, end } = newsOf(place, sourceId);
    return track || end;
  });
  if (known.length) player.set({ now: { ...now, places: known } });
  else end();
  return !known.length;
}

/** Outputs or speakers have something to tell. */
export function hear(): void {
  const { now } = player.get();
  if (!isSounding(now)) return;
  const news = now.places.map((place) => newsOf(place, now.sourceId));
  // A clip has it fade on its own output only.
  const isStaying = ({ track, end }: News) => end !== 'takenOut' && (!track?.isLeaving || now.phase === 'leaving');
  const staying = news.filter(isStaying);
  if (!staying.length) {
    end();
    return;
  }
  const still = { ...now, places: staying.map(({ place }) => place) };
  if (staying.length < news.length) player.set({ now: still });
  const heard = staying.find(({ track }) => track?.isHeard)?.track;
  if (heard) follow(still, heard);
  else if (staying.every(({ end }) => end)) ended(still, staying.find(({ end }) => end === 'played') ?? staying[0]!);
}

/** Until the first one has told, so long passes between the command and the first sound. */
let lead = 0.4;
/** What the clock here and the sound there may differ by before the clock is set. */
const TOLERANCE_MS = 250;

function follow(now: Playing, { position, left, breaksOff }: NdiMusicTrack): void {
  const time = steady();
  const isFirst = now.phase === 'coming';
  if (isFirst) lead = Math.min(3, Math.max(0.1, (time - now.at) / 1000 - (position - now.position)));
  if (isFirst || Math.abs(positionOf(now, time) - position) * 1000 > TOLERANCE_MS) {
    player.set({ now: { ...now, position, at: time, ...(isFirst && { phase: 'playing', before: undefined }) } });
  }
  // How long a track really is only its end tells.
  const { track } = now;
  const seconds = left === null ? track.seconds : position + left;
  if (breaksOff) changeTrack(track.key, { problem: PROBLEMS.brokeOff });
  else if (left !== null && Math.abs(seconds - track.seconds) > 1) changeTrack(track.key, { seconds });
  if (seconds && now.phase !== 'leaving') goOnInTime(now, seconds - position);
}

const PROBLEMS: Partial<Record<SoundEnd, string>> = { noSound: 'No sound', brokeOff: 'Broke off' };
let due: ReturnType<typeof setTimeout> | undefined;

/** The next track begins to sound when this one has as much left as the crossfade takes. */
function goOnInTime({ sourceId, track }: Playing, rest: number): void {
  clearTimeout(due);
  const next = nextTrack();
  if (!next) return;
  const { crossfade } = player.get();
  const fade = Math.min(crossfadeInto(next, crossfade), crossfadeInto(track, crossfade));
  const goOn = () => {
    const { now } = player.get();
    const after = nextTrack();
    if (after && now?.sourceId === sourceId && now.phase === 'playing') begin(after, { places: now.places });
  };
  due = setTimeout(goOn, (rest - fade - marginOf(fade) - lead) * 1000);
}

/** A busy computer is late; and the end of a fade is hardly heard. */
const marginOf = (fade: number) => Math.min(0.5, fade / 4);

function ended({ track, phase, places, before }: Playing, { end }: News): void {
  const problem = PROBLEMS[end!];
  if (problem) changeTrack(track.key, { problem });
  const next = phase === 'leaving' ? undefined : nextTrack();
  const isHeard = phase === 'coming' && before?.places.some((place) => newsOf(place, before.sourceId).track);
  if (next) {
    // One that never came makes room for the next, and what is heard meanwhile goes on until then.
    if (phase !== 'coming') stop();
    begin(next, { places });
  } else if (before && isHeard) player.set({ now: before, chosen: before.track.key });
  else stop();
}
