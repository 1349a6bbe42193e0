import {
  LONGEST_WITHOUT_SOUND_MS,
  type MusicEnds,
  type NdiMusicCommand,
  type NdiMusicTrack,
  QUICK_FADE_SECONDS,
  type SoundEnd,
} from '../../../shared/music.ts';
import { streamOf } from '../../shared/clipPicture.ts';
import { playFrom } from '../../shared/playFrom.ts';

interface Sound {
  audio: HTMLAudioElement;
  /** As on the outputs, each has its own: one that was faded out stays quiet when the next begins. */
  level: GainNode;
  fade: GainNode;
  name: string;
  /** By the speakers' clock; never, as long as it stays. */
  silentAt: number;
  /** Seconds of the file that the audio's own time leaves out. */
  before: number;
}

const sounds = new Map<string, Sound>();
let ends: MusicEnds = {};
let tellNews = () => {};
let speaker: AudioContext | undefined;

export function listenToSpeakers(hear: () => void): void {
  tellNews = hear;
}

/** This computer's own speakers take the same commands as the outputs, and tell of their tracks in the same way. */
export function tellSpeakers(command: Omit<NdiMusicCommand, 'routes'>, isMeant: boolean): void {
  const { action, sourceId = '', gain = 0 } = command;
  if (action === 'controls') {
    for (const { level } of sounds.values()) level.gain.setTargetAtTime(gain, level.context.currentTime, 0.03);
    return;
  }
  for (const id of sounds.keys()) if (action !== 'crossfade' || id === sourceId) leave(id, QUICK_FADE_SECONDS);
  if (isMeant && action !== 'stop') void start(sourceId, command);
}

async function start(id: string, command: Partial<NdiMusicCommand>): Promise<void> {
  const { connectionId, path, position = 0, name = '', gain = 0, crossfadeSeconds = QUICK_FADE_SECONDS } = command;
  speaker ??= new AudioContext();
  const context = speaker;
  const audio = new Audio();
  const [level, fade] = [new GainNode(context, { gain }), new GainNode(context, { gain: 0 })];
  context.createMediaElementSource(audio).connect(level).connect(fade).connect(context.destination);
  const sound: Sound = { audio, level, fade, name, silentAt: Infinity, before: 0 };
  audio.onended = () => gone(id, 'played');
  audio.onerror = () => gone(id, positionOf(sound) > position ? 'brokeOff' : 'noSound');
  audio.ontimeupdate = () => tellNews();
  ends = {};
  sounds.set(id, sound);
  const giveUp = setTimeout(() => gone(id, 'noSound'), LONGEST_WITHOUT_SOUND_MS);
  // in a form that browsers read, as outputs get it
  const { src, before } = await playFrom(`${streamOf({ connectionId: connectionId!, path: path! })}&ndi=1`, position);
  if (sounds.get(id) === sound) {
    sound.before = before;
    audio.src = src;
    await audio.play().catch(() => gone(id, 'noSound'));
  }
  clearTimeout(giveUp);
  if (sounds.get(id) !== sound || isLeaving(sound)) return;
  fade.gain.setValueAtTime(0, context.currentTime);
  fade.gain.linearRampToValueAtTime(1, context.currentTime + crossfadeSeconds);
  for (const other of sounds.keys()) if (other !== id) leave(other, crossfadeSeconds);
}

const isLeaving = ({ silentAt }: Sound) => Number.isFinite(silentAt);

/** One that leaves already goes the shorter way from where it is. */
function leave(id: string, seconds: number): void {
  const sound = sounds.get(id)!;
  const { gain, context } = sound.fade;
  const { currentTime: now } = context;
  if (sound.silentAt <= now + seconds) return;
  sound.silentAt = now + seconds;
  const { value } = gain;
  gain.cancelScheduledValues(now).setValueAtTime(value, now).linearRampToValueAtTime(0, sound.silentAt);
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
    sourceId,
    name: sound.name,
    isLeaving: isLeaving(sound),
    position: positionOf(sound),
    breaksOff: false,
    isHeard: sound.audio.currentTime > 0 && !sound.audio.paused,
    left: Number.isFinite(sound.audio.duration) ? sound.audio.duration - sound.audio.currentTime : null,
  })),
  musicEnds: ends,
});
