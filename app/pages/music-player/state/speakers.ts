import type { MusicEnds, NdiMusicCommand, NdiMusicTrack, SoundEnd } from '../../../shared/music.ts';
import { streamOf } from '../../shared/clipPicture.ts';
import { playFrom } from '../../shared/playFrom.ts';

interface Sound {
  audio: HTMLAudioElement;
  fade: GainNode;
  name: string;
  isLeaving: boolean;
  /** Seconds of the file that the audio's own time leaves out. */
  before: number;
}

const QUICK_FADE_SECONDS = 0.04;
/** A source that hangs holds up one track, not the list. */
const PATIENCE_MS = 10_000;
const sounds = new Map<string, Sound>();
let ends: MusicEnds = {};
let tellNews = () => {};
let out: { context: AudioContext; level: GainNode } | undefined;

export function listenToSpeakers(hear: () => void): void {
  tellNews = hear;
}

/** This computer's own speakers take the same commands as the outputs, and tell of their tracks in the same way. */
export function tellSpeakers(command: Omit<NdiMusicCommand, 'routes'>, isMeant: boolean): void {
  const { action, sourceId = '', gain = 0 } = command;
  if (!isMeant && !sounds.size) return;
  const { context, level } = open();
  if (action === 'play' || action === 'crossfade' || action === 'controls') {
    level.gain.setTargetAtTime(gain, context.currentTime, 0.03);
  }
  if (action === 'controls') return;
  for (const id of sounds.keys()) if (action !== 'crossfade' || id === sourceId) leave(id, QUICK_FADE_SECONDS);
  if (isMeant && action !== 'stop') void start(sourceId, command);
}

function open() {
  if (out) return out;
  const context = new AudioContext();
  const level = context.createGain();
  level.connect(context.destination);
  out = { context, level };
  return out;
}

async function start(
  id: string,
  { connectionId, path, position = 0, name = '', crossfadeSeconds = QUICK_FADE_SECONDS }: Partial<NdiMusicCommand>,
): Promise<void> {
  const { context, level } = open();
  const audio = new Audio();
  const fade = context.createGain();
  fade.gain.value = 0;
  context.createMediaElementSource(audio).connect(fade).connect(level);
  const sound: Sound = { audio, fade, name, isLeaving: false, before: 0 };
  audio.onended = () => gone(id, 'played');
  audio.onerror = () => gone(id, positionOf(sound) > position ? 'brokeOff' : 'noSound');
  audio.ontimeupdate = () => tellNews();
  ends = {};
  sounds.set(id, sound);
  const giveUp = setTimeout(() => gone(id, 'noSound'), PATIENCE_MS);
  // in a form that browsers read, as outputs get it
  const { src, before } = await playFrom(`${streamOf({ connectionId: connectionId!, path: path! })}&ndi=1`, position);
  if (sounds.get(id) === sound) {
    sound.before = before;
    audio.src = src;
    await audio.play().catch(() => gone(id, 'noSound'));
  }
  clearTimeout(giveUp);
  if (sounds.get(id) !== sound || sound.isLeaving) return;
  fade.gain.setValueAtTime(0, context.currentTime);
  fade.gain.linearRampToValueAtTime(1, context.currentTime + crossfadeSeconds);
  for (const other of sounds.keys()) if (other !== id) leave(other, crossfadeSeconds);
}

function leave(id: string, seconds: number): void {
  const { context } = open();
  const sound = sounds.get(id)!;
  if (sound.isLeaving) return;
  sound.isLeaving = true;
  sound.fade.gain.setValueAtTime(sound.fade.gain.value, context.currentTime);
  sound.fade.gain.linearRampToValueAtTime(0, context.currentTime + seconds);
  setTimeout(() => gone(id, 'takenOut'), seconds * 1000);
}

function gone(id: string, end: SoundEnd): void {
  const sound = sounds.get(id);
  if (!sound) return;
  sounds.delete(id);
  sound.audio.pause();
  sound.fade.disconnect();
  ends = { ...ends, [id]: end };
  tellNews();
}

const positionOf = ({ audio, before }: Sound) => audio.currentTime + before;

export const speakers = (): { music: NdiMusicTrack[]; musicEnds: MusicEnds } => ({
  music: [...sounds].map(([sourceId, sound]) => ({
    ...{ sourceId, name: sound.name, isLeaving: sound.isLeaving, position: positionOf(sound), breaksOff: false },
    isHeard: sound.audio.currentTime > 0 && !sound.audio.paused,
    left: Number.isFinite(sound.audio.duration) ? sound.audio.duration - sound.audio.currentTime : null,
  })),
  musicEnds: ends,
});
