import type { NdiSource } from '../../shared/outputs.ts';
import type { PictureLayout } from './frames.ts';

/** What the helper processes ask of an NDI binding. */
export interface NdiBinding {
  isSupportedCPU?(): boolean;
  initialize?(): boolean;
  version?(): string;
  /** True for a binding whose sources are seen on this computer only. */
  localOnly?: boolean;
  send(options: { name: string; clockVideo: boolean; clockAudio: boolean }): Promise<NdiSender>;
  find(options: { showLocalSources: boolean }): Promise<NdiFinder>;
  receive(options: ReceiveOptions): Promise<NdiReceiver>;
  [constant: string]: unknown;
}

export interface NdiSender {
  nativeUnpremultiply?: boolean;
  video(frame: NativeVideoFrame): Promise<void>;
  audio(frame: NativeAudioFrame): Promise<void>;
  connections?(): number;
  sourcename?(): string;
  destroy?(): Promise<void>;
}

export interface NativeVideoFrame extends PictureLayout {
  timecode: bigint;
  data: Buffer;
  unpremultiplyAlpha: boolean;
}

export interface NativeAudioFrame {
  sampleRate: number;
  noChannels: number;
  noSamples: number;
  channelStrideBytes: number;
  fourCC: number;
  timecode: bigint;
  data: Buffer;
}

export interface NdiFinder {
  sources(): NdiSource[];
  /** Ends when the list has changed or the time is over. */
  wait(milliseconds: number): Promise<unknown>;
}

export interface ReceiveOptions {
  source: NdiSource;
  colorFormat?: number;
  bandwidth?: number;
  allowVideoFields?: boolean;
  name?: string;
}

export interface NdiReceiver {
  colorFormat: number;
  bandwidth: number;
  /** The next frame of any kind. */
  data(milliseconds?: number): Promise<ReceivedFrame>;
  video(milliseconds?: number): Promise<ReceivedVideo>;
  kvm?: NdiKvm;
}

/** Keyboard and mouse of the computer that sends a source. Each call tells whether the runtime took it. */
export interface NdiKvm {
  isAvailable(): boolean;
  /** Whether the source that is connected lets itself be controlled. */
  isSupported(): boolean;
  pointer(x: number, y: number): boolean;
  button(button: number, pressed: boolean): boolean;
  wheel(axis: number, delta: number): boolean;
  key(keysym: number, pressed: boolean): boolean;
}

export interface ReceivedVideo extends PictureLayout {
  type: 'video';
  timecode: bigint;
  timestamp: bigint;
  data: Buffer;
}

export interface ReceivedAudio {
  type: 'audio';
  audioFormat: number;
  sampleRate: number;
  channels: number;
  samples: number;
  channelStrideInBytes: number;
  timecode: bigint;
  timestamp: bigint;
  data: Buffer;
}

export type ReceivedFrame = ReceivedVideo | ReceivedAudio;
