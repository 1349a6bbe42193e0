/*
 * Describes the messages between the engine and its finder process: commands go in, reports come
 * back, and the type field tells them apart.
 */
import type { NdiSource } from '../../../shared/outputs.ts';
import type { SerializedError } from '../../utils/errors.ts';

export interface NdiFinderConfig {
  modulePath?: string;
  timeoutMs?: number;
}

export type FinderCommand = { type: 'start'; config: NdiFinderConfig } | { type: 'refresh' } | { type: 'stop' };

export type FinderReport =
  | { type: 'ready' | 'sources'; sources: NdiSource[] }
  | { type: 'error' | 'fatal'; error: SerializedError }
  | { type: 'stopped' };
