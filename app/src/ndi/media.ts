import type { NdiVideoCommand } from '../../shared/media.ts';
import { asText } from '../utils/looseValues.ts';

/** A clip's or a track's decoded sound, as the audio bus sees it: 48 kHz stereo float, interleaved. */
export interface NdiMediaAudioSource {
  id: string;
  readonly name: string;
  readonly buffer: Buffer;
  bufferReady: boolean;
  playbackReady: boolean;
  /** Where on the output's audio cursor it may enter. */
  startSample: bigint;
  readonly ended: boolean;
  /** The rest of it can't be read. */
  readonly breaksOff: boolean;
  /** Something of it has been mixed. */
  hasBegun: boolean;
  finished: boolean;
  /** Seconds into the file. */
  readonly position: number;
  /** It fades out. */
  readonly isLeaving: boolean;
  /** How much of it the last block had, from 0 to 1: what fades or is muted leaves its room to the others. */
  readonly presence: number;
  setLevel(level: Pick<Partial<NdiVideoCommand>, 'muted' | 'gain'>): void;
  /** Exactly so many samples, with the source's own fades and gain. */
  take(samples: number): Buffer;
  /** It is over: leaves the output's sources and ends its decoder. */
  finish(): void;
  /** Leaves the output's sources at once, without a fade. */
  stop(): void;
  /** Leaves after a fade; at once when nothing of it is heard. */
  fadeOut(seconds?: number): void;
}

/** What a sound is decoded from, and since when. */
export interface Commanded {
  readonly command: Partial<NdiVideoCommand>;
  /** When it was commanded, on the engine's clock. */
  at: number;
  /** Where its picture and sound began on the output's timeline; nothing until they have. */
  readonly startedAtSample?: bigint;
}

/** A clip, sound or picture of the rundown on one output, as the rest of the engine sees it. */
export interface NdiMediaItem extends Commanded {
  readonly id: string;
  readonly sourceFrameRate: number | null;
  /** All of it was heard, or there is none. */
  readonly soundIsOver: boolean;
  /** Its page is heard on this computer's speakers. */
  readonly isHeardHere: boolean;
  setSound(sound: Pick<Partial<NdiVideoCommand>, 'muted' | 'gain'>): void;
  /** Tells its page whether it is heard here. */
  applyLocalAudio(): void;
  /** What its page found out. */
  noteFrameRate(frameRate: number | null, name: string): void;
  /** Asked every two seconds: a sound that hangs or broke off is started again. */
  checkSound(): void;
  fadeOut(): void;
  /** Its page has ended it. */
  ended(): void;
  /** The output knows nothing of it any more; its sound and its picture are still there. */
  forget(): void;
}

/** Frames a second from a number, a text or a fraction as text; null when it is no rate of a video. */
export function parsePlaybackFrameRate(value: unknown): number | null {
  if (typeof value === 'number') return Number.isFinite(value) && value > 0 ? value : null;
  const text = asText(value);
  const [, over, under] = /^\s*(\d+(?:\.\d+)?)\s*\/\s*(\d+(?:\.\d+)?)\s*$/.exec(text) ?? [];
  const rate = over && under ? Number(over) / Number(under) : Number.parseFloat(text);
  return rate >= 1 && rate <= 120 ? Math.round(rate * 100) / 100 : null;
}
