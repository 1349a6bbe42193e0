/*
 * Defines what the main process and the bridge helper say to each other: commands go in, reports
 * come back, and `type` tells them apart.
 */
import type { NdiSource } from '../../../shared/outputs.ts';

export interface BridgeConfig {
  source: NdiSource;
  outputId: string;
  ndiModulePath: string;
  ffmpegPath: string;
  /** They hold the stream key: never log them. */
  ffmpegArgs: string[];
}

export type BridgeCommand = { type: 'start'; config: BridgeConfig } | { type: 'stop' };

/**
 * The health log shows `frames` and `audioBlocks` as emitted, and the dropped counts as
 * underflows.
 */
export interface BridgeStatistics {
  frames: number;
  audioBlocks: number;
  receivedFrames: number;
  receivedAudioBlocks: number;
  videoQueueDepth: number;
  audioQueueDepth: number;
  droppedFrames: number;
  droppedAudioBlocks: number;
}

/**
 * A null pid in `ready` leaves no encoder to kill if the helper crashes.
 */
export type BridgeReport =
  | { type: 'ready'; source: NdiSource; pid: number | null }
  | { type: 'progress' | 'stderr'; chunk: string }
  | ({ type: 'statistics' } & BridgeStatistics)
  | { type: 'encoder-exit'; code: number | null; signal: string | null; expected: boolean }
  | { type: 'fatal'; error: { code: string; message: string } };
