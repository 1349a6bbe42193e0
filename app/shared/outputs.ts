import type { BufferMode } from './bufferModes.ts';
import type { MusicEnds, NdiMusicTrack } from './music.ts';

// What pages know of the desktop's outputs, its live input and its stream. The desktop tells more, for diagnostics.

export interface NdiStatus {
  /** Pictures and sound can leave this computer. */
  available: boolean;
  outputs: Record<string, NdiOutputStatus>;
  receiver: NdiReceiverStatus;
}

export interface NdiOutputStatus {
  active: boolean;
  configuredFrameRate: number;
  videoBufferMs: number;
  configuredAudioBufferMs: number;
  bufferMode: BufferMode;
  adaptiveBuffering: boolean;
  targetBufferMs: number;
  audioMasterGain: number;
  audioMasterMuted: boolean;
  audioPeak: number;
  microphone: { inputs: MicrophoneStatus[]; underflows: number };
  /** Blocks that clips, music or microphones had nothing for. */
  audioUnderruns: number;
  connectedReceivers: number;
  sentFps: number;
  testPatternActive: boolean;
  /** The names of all that is heard; null in silence. */
  audioSource: string | null;
  music: NdiMusicTrack[];
  musicEnds: MusicEnds;
  lastError: { message: string } | null;
}

export interface NdiBufferSettings {
  mode: BufferMode;
  /** Buffers grow by themselves when there are gaps. */
  adaptive: boolean;
  /** Without it, that of the mode; the same goes for the buffers of the outputs. */
  targetBufferMs?: number;
  outputs: Record<string, { fps: number; videoBufferMs?: number; audioBufferMs?: number }>;
}

/** Where a fader and its mute stand. */
export interface Level {
  /** 0 to 2. */
  gain: number;
  muted: boolean;
}

export interface OutputAudioControls extends Partial<Level> {
  outputId: string;
}

export interface TestPatternCommand {
  outputId: string;
  enabled: boolean;
}

export interface MicrophoneTarget {
  outputId: string;
  inputId: string;
}

export interface MicrophoneControls extends MicrophoneTarget, Partial<Level> {}

export interface MicrophoneConfig extends MicrophoneControls {
  name: string;
}

export interface MicrophoneStatus extends Required<MicrophoneConfig> {
  /** Blocks of 200 ms in which it had nothing to say. */
  underflows: number;
}

/** 48 kHz; the two channels by turns. */
export interface MicrophonePacket extends MicrophoneTarget {
  sampleRate: number;
  channels: number;
  data: Float32Array;
}

/** A small picture of an output: a WebP, which the page's browser unpacks. */
export interface PreviewFrame {
  sequence: number;
  outputId: string;
  width: number;
  height: number;
  frame: Uint8Array;
}

export interface NdiSource {
  name: string;
  /** host:port */
  urlAddress?: string;
}

export interface NdiReceiverStatus {
  state: string;
  source: NdiSource | null;
  droppedFrames: number;
  targetBufferMs: number;
}

/** A JPEG on its way to the page, whose listeners get RGBA. */
export interface LiveInputFrame {
  sequence: number;
  xres: number;
  yres: number;
  data: Uint8Array;
}

export interface RtmpConfig {
  streamName: string;
  server: string;
  /** A secret of the operator: it leaves in ffmpeg's address and through the encrypted profile, nowhere else. */
  streamKey: string;
  outputId: string;
}

export interface RtmpProfileStore {
  activeProfileId: string;
  profiles: (RtmpConfig & { id: string })[];
}

export interface RtmpStatus {
  state: 'disconnected' | 'connecting' | 'live' | 'stopping' | 'error';
  message: string;
  outputId: string;
  encodedFps: number;
  droppedFrames: number;
}

/** A stream begins, runs or ends: until it has ended no other one is chosen. */
export const isStreaming = ({ state }: Pick<RtmpStatus, 'state'>) => ['connecting', 'live', 'stopping'].includes(state);
