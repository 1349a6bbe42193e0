import type { NdiMusicCommand, NdiMusicTrack } from '../../../shared/music.ts';
import { streamOf } from '../../shared/clipPicture.ts';

interface Sound {
  audio: HTMLAudioElement;
  fade: GainNode;
  name: string;
  isLeaving: boolean;
}

const QUICK_FADE_SECONDS = 0.04;
const sounds = new Map<string, Sound>();
let out: { context: AudioContext; level: GainNode } | undefined;

/** This computer's own speakers take the same commands as the outputs, and tell of their tracks in the same way. */
export function tellSpeakers(command: NdiMusicCommand, isMeant: boolean): void {
  const { action, sourceId = '', gain = 0 } = command;
  if (!isMeant && !sounds.size) return;
  const { context, level } = open();
  if (action === 'play' || action === 'crossfade' || action === 'controls') {
    level.gain.setTargetAtTime(gain, context.currentTime, 0.03);
  }
  if (action === 'controls') return;
  if (action !== 'crossfade' || !isMeant) for (const id of sounds.keys()) leave(id, QUICK_FADE_SECONDS);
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

async function start(id: string, { connectionId, path, position = 0, name = '', ...command }: NdiMusicCommand) {
  const { context, level } = open();
  const audio = new Audio(streamOf({ connectionId: connectionId!, path: path! }));
  const fade = context.createGain();
  context.createMediaElementSource(audio).connect(fade).connect(level);
  audio.currentTime = position;
  audio.onended = () => sounds.delete(id);
  audio.onerror = () => sounds.delete(id);
  sounds.set(id, { audio, fade, name, isLeaving: false });
  await audio.play().catch(() => sounds.delete(id));
  const seconds = command.crossfadeSeconds ?? QUICK_FADE_SECONDS;
  fade.gain.setValueAtTime(0, context.currentTime);
  fade.gain.linearRampToValueAtTime(1, context.currentTime + seconds);
  for (const other of sounds.keys()) if (other !== id) leave(other, seconds);
}

function leave(id: string, seconds: number): void {
  const { context } = open();
  const sound = sounds.get(id)!;
  if (sound.isLeaving) return;
  sound.isLeaving = true;
  sound.fade.gain.setValueAtTime(sound.fade.gain.value, context.currentTime);
  sound.fade.gain.linearRampToValueAtTime(0, context.currentTime + seconds);
  setTimeout(() => {
    sound.audio.pause();
    sound.fade.disconnect();
    sounds.delete(id);
  }, seconds * 1000);
}

export const tracksHere = (): NdiMusicTrack[] =>
  [...sounds].map(([sourceId, { audio, name, isLeaving }]) => ({
    ...{ sourceId, name, isLeaving, position: audio.currentTime },
    isHeard: audio.currentTime > 0 && !audio.paused,
    left: Number.isFinite(audio.duration) ? audio.duration - audio.currentTime : null,
  }));
