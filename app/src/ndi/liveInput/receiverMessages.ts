import type { BufferMode } from '../../../shared/bufferModes.ts';
import type { NdiSource } from '../../../shared/outputs.ts';
import type { SerializedError } from '../../utils/errors.ts';
import type { PictureLayout } from '../frames.ts';
import type { VideoJitterBuffer } from './jitter-buffer.ts';

export interface NdiReceiverConfig {
  source: NdiSource;
  /** Names, or the numbers of the binding. */
  colorFormat: unknown;
  bandwidth: unknown;
  allowVideoFields: boolean;
  maxFrameRate: number;
  receiverName: string;
  /** The next picture waits until somebody has acknowledged the last one. */
  manualAcknowledge: boolean;
  bufferMode: BufferMode;
  adaptiveBuffering: boolean;
  modulePath?: string;
}

export interface NdiLiveInputFrame extends PictureLayout {
  /** Counts from 1 in every receiver process. */
  sequence: number;
  type: 'video';
  /** Numbers beyond what a real number holds exactly, as text. */
  timestamp: string;
  timecode: string;
  /** A JPEG where the receiver was asked for RGBA: full pictures would hold up the desktop's main loop. */
  data: Uint8Array;
}

export type NdiKvmInput =
  | { type: 'pointer'; x: number; y: number }
  | { type: 'button'; button: number; pressed: boolean }
  | { type: 'wheel'; axis: number; delta: number }
  | { type: 'key'; keysym: number; pressed: boolean };

export interface NdiReceiverNotice {
  state: 'waiting' | 'non-video' | 'kvm-capability-changed' | 'kvm-unavailable';
  message?: string;
  frameType?: string;
  kvmApiAvailable?: boolean;
  kvmSupported?: boolean;
}

export type NdiReceiverStatistics = { droppedFrames: number } & ReturnType<VideoJitterBuffer<unknown>['stats']>;

export interface NdiReceiverReadyInfo {
  source: NdiSource;
  colorFormat: number;
  bandwidth: number;
  kvmApiAvailable: boolean;
  kvmSupported: boolean;
}

export type ReceiverCommand =
  | { type: 'start'; config: NdiReceiverConfig }
  | { type: 'ack-video'; sequence: number }
  | { type: 'kvm-input'; input: NdiKvmInput }
  | { type: 'reset-video-flow' | 'release-kvm' | 'stop' };

export type ReceiverReport =
  | ({ type: 'ready' } & NdiReceiverReadyInfo)
  | { type: 'video'; frame: NdiLiveInputFrame; droppedFrames: number }
  | ({ type: 'statistics' } & NdiReceiverStatistics)
  | { type: 'status'; status: NdiReceiverNotice }
  | { type: 'fatal' | 'kvm-error'; error: SerializedError }
  | { type: 'stopped' };
