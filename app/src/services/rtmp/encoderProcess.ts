import type { BridgeStatistics } from './bridgeMessages.ts';

/** The process that encodes a broadcast, whichever way it gets its pictures. */
export interface Encoder {
  /** Settles once it runs; fails when it can't. */
  readonly ready: Promise<void>;
  /** Ends it in order, by force when it takes too long. */
  stop(): Promise<void>;
  kill(): void;
}

/** What an encoder tells while it runs. */
export interface EncoderEvents {
  /** ffmpeg's own words. */
  text(chunk: string): void;
  progress(chunk: string): void;
  counted(counts: Partial<BridgeStatistics>): void;
  exited(code: number | null, signal: string | null): void;
  failed(message: string, error: unknown): void;
}
