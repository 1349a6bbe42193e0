/*
 * These types shape the messages between the engine and its sender process: commands go out,
 * reports come back. Both unions are told apart by `type`, so checking it narrows a message to its
 * own fields.
 */
import type { SerializedError } from '../../utils/errors.ts';
import type { NdiAudioFrame, NdiVideoFrame } from '../frames.ts';
import type { PictureMemory } from './sharedPictures.ts';

export interface NdiSenderConfig {
  modulePath: string;
  outputs: Record<string, { sourceName: string }>;
  /** Where full-size pictures wait that are not in their message. */
  pictures?: PictureMemory | undefined;
}

/** From the engine to the sender process. */
export type SenderCommand =
  | { type: 'start'; config: NdiSenderConfig }
  | { type: 'video'; outputId: string; id: number; frame: NdiVideoFrame }
  | { type: 'audio'; outputId: string; id: number; frame: NdiAudioFrame }
  | { type: 'connections'; outputId: string; id?: number }
  | { type: 'sourcename'; outputId: string; id?: number }
  | { type: 'stop' };

/**
 * Sending.take recognises these figures by the presence of `queueDepth`, whatever the type. A
 * report that gains that field therefore also replaces the output's queue figures.
 */
export interface QueueFigures {
  queueDepth: number;
  queuePeak: number;
  prebufferMs: number;
}
/**
 * Here the id is required, while the connections and sourcename messages may come without one.
 */
interface About {
  outputId: string;
  id: number;
}

/** From the sender process to the engine. */
export type SenderReport =
  | { type: 'ready'; outputs: Record<string, ReadyOutput>; ndiVersion: string | null; localOnly: boolean }
  | { type: 'fatal'; error: SerializedError }
  | ({ type: 'video-sent' | 'audio-sent'; nativeSendMs: number } & About & QueueFigures)
  | ({ type: 'video-dropped' | 'audio-dropped' } & About & QueueFigures)
  | ({ type: 'video-queue-timing' | 'audio-queue-timing'; queueWaitMs: number; taskDurationMs: number } & About &
      QueueFigures)
  | ({ type: 'output-error'; kind: 'video' | 'audio'; error: SerializedError } & About)
  | { type: 'connections'; outputId: string; id?: number; count: number }
  | { type: 'sourcename'; outputId: string; id?: number; name: string | null }
  | { type: 'stopped' };

/**
 * Sending.begin falls back on the source name when `advertisedName` is empty.
 */
export interface ReadyOutput {
  sourceName: string;
  advertisedName: string;
  nativeUnpremultiply: boolean;
}
