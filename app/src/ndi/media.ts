/** A clip's or a track's decoded sound, as the audio bus sees it: 48 kHz stereo float, interleaved. */
export interface NdiMediaAudioSource {
  readonly id: string;
  readonly name: string;
  buffer: Buffer;
  bufferReady: boolean;
  playbackReady: boolean;
  /** Where on the output's audio cursor it may enter. */
  startSample: bigint;
  ended: boolean;
  finished: boolean;
  muted: boolean;
  /** Exactly so many samples, with the source's own fades and gain. */
  take(samples: number): Buffer;
  /** It is over: leaves the output's sources and ends its decoder. */
  finish(): void;
  /** Leaves the output's sources at once, without a fade. */
  stop(): void;
}

/** One media item that plays on an output. */
export interface NdiMediaCommandEntry {
  command: { name?: string };
  sourceFrameRate: number | null;
  sourceFrameRateReported: boolean;
}

/** Frames a second from a number, a text or a fraction as text; null when it is no rate of a video. */
export function parsePlaybackFrameRate(value: unknown): number | null {
  if (typeof value === 'number') return Number.isFinite(value) && value > 0 ? value : null;
  const [, over, under] = /^\s*(\d+(?:\.\d+)?)\s*\/\s*(\d+(?:\.\d+)?)\s*$/.exec(String(value ?? '')) ?? [];
  const rate = over && under ? Number(over) / Number(under) : Number.parseFloat(String(value ?? ''));
  return rate >= 1 && rate <= 120 ? Math.round(rate * 100) / 100 : null;
}
