import type { SerializedError } from '../utils/errors.ts';
import type { NdiSource } from './binding.ts';

export interface NdiFinderConfig {
  modulePath?: string;
  timeoutMs?: number;
}

export type FinderCommand = { type: 'start'; config: NdiFinderConfig } | { type: 'refresh' } | { type: 'stop' };

export type FinderReport =
  | { type: 'ready' | 'sources'; sources: NdiSource[] }
  | { type: 'error' | 'fatal'; error: SerializedError }
  | { type: 'stopped' };
