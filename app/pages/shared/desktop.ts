import type { BufferMode } from '../../shared/bufferModes.ts';
import type { DiagnosticEntry } from '../../shared/diagnostics.ts';
import type { NdiMediaStartedEvent } from '../../shared/media.ts';
import type { MusicEnds, NdiMusicCommand, NdiMusicTrack } from '../../shared/music.ts';
import type { DesktopUpdateState } from '../../shared/updates.ts';

/** What operator pages use of the desktop's page bridge; missing in a plain browser. */
export interface DesktopBridge {
  onNdiStatus(listener: (status: NdiStatus) => void): () => void;
  getNdiStatus(): Promise<NdiStatus>;
  listNdiSources(): Promise<NdiSource[]>;
  /** Starts the outputs too, where they don't run. */
  refreshNdiSources(): Promise<NdiSource[]>;
  onNdiSources(listener: (sources: NdiSource[]) => void): () => void;
  startNdiLiveInput(source: NdiSource): Promise<unknown>;
  stopNdiLiveInput(): Promise<unknown>;
  onNdiFrame(listener: (frame: LiveInputFrame) => void): () => void;
  onNdiMediaStarted(listener: (started: NdiMediaStartedEvent) => void): () => void;
  startRenderPreview(output: string): Promise<unknown>;
  stopRenderPreview(output: string): Promise<unknown>;
  onRenderPreviewFrame(listener: (frame: PreviewFrame) => void): () => void;
  controlNdiMusic(command: NdiMusicCommand): Promise<true>;
  setNdiBufferSettings(settings: NdiBufferSettings): Promise<NdiBufferSettings>;
  /** The clips of the outputs on this computer's speakers. */
  setNdiLocalAudioEnabled(enabled: boolean): Promise<unknown>;
  setNdiOutputAudioControls(controls: { outputId: string; gain?: number; muted?: boolean }): Promise<unknown>;
  /** A new microphone is muted; one that is there already begins anew. */
  configureNdiMicrophone(microphone: {
    outputId: string;
    inputId: string;
    name: string;
    gain?: number;
  }): Promise<unknown>;
  setNdiMicrophoneControls(controls: {
    outputId: string;
    inputId: string;
    gain?: number;
    muted?: boolean;
  }): Promise<unknown>;
  sendNdiMicrophoneAudio(packet: MicrophonePacket): void;
  stopNdiMicrophone(microphone: { outputId: string; inputId: string }): Promise<boolean>;
  controlNdiTestPattern(command: { outputId: string; enabled: boolean }): Promise<unknown>;
  listRtmpProfiles(): Promise<RtmpProfileStore>;
  createRtmpProfile(): Promise<RtmpProfileStore>;
  selectRtmpProfile(id: string): Promise<RtmpProfileStore>;
  deleteRtmpProfile(id: string): Promise<RtmpProfileStore>;
  saveRtmpConfig(config: RtmpConfig): Promise<unknown>;
  getRtmpStatus(): Promise<RtmpStatus>;
  connectRtmp(config: RtmpConfig): Promise<unknown>;
  disconnectRtmp(): Promise<unknown>;
  onRtmpStatus(listener: (status: RtmpStatus) => void): () => void;
  getTeamBroadcastInfo(): Promise<TeamBroadcastInfo>;
  sendTeamBroadcastUpdate(update: unknown): Promise<Relayed>;
  sendTeamStageTimerUpdate(update: { teamBroadcastToken: string; active: boolean; state?: object }): Promise<Relayed>;
  playlistSchedulerRequest(request: HostedRequest): Promise<Relayed>;
  selectMediaFolder(): Promise<{ cancelled: boolean; path: string | null }>;
  selectExportFolder(start?: string): Promise<{ cancelled: boolean; path: string | null }>;
  openExportFolder(path: string): Promise<unknown>;
  chatRequest(request: HostedRequest): Promise<Relayed>;
  copyText(text: string): Promise<unknown>;
  getLocalNetworkInfo(): Promise<LocalNetwork>;
  /** Opens a row's web page on the outputs, or in a window for the operator. */
  openActionBrowser(settings: ActionBrowserSettings): Promise<true>;
  publishSwitcherConnectionState(state: SwitcherConnectionState): Promise<unknown>;
  getHardwareActionMode(): Promise<HardwareActionMode>;
  setHardwareActionMode(live: boolean): Promise<{ success: true; state: HardwareActionMode } | Refused>;
  signIn(credentials: { email: string; password: string }): Promise<{ success: boolean; error?: string }>;
  /** Who is signed in and yet finds the sign-in page, and why; null when nobody is. */
  getFailedStart(): Promise<{ email: string; reason: string } | null>;
  /** Takes whoever is signed in to the controller, or fails again. */
  tryAgain(): Promise<unknown>;
  /** Where accounts are made; settles when the service there answers. */
  getWebsite(): Promise<{ address: string; isOwn: boolean }>;
  signOut(): Promise<unknown>;
  /** For the account that is signed in on this desktop. */
  setPassword(password: string): Promise<unknown>;
  getUpdateState(): Promise<DesktopUpdateState>;
  checkForUpdates(): Promise<DesktopUpdateState>;
  installUpdate(): Promise<DesktopUpdateState>;
  onUpdateState(listener: (state: DesktopUpdateState) => void): () => void;
  getDiagnosticEntries(): Promise<DiagnosticEntry[]>;
  clearDiagnosticEntries(): Promise<unknown>;
  reportDiagnostic(entry: Partial<DiagnosticEntry>): Promise<unknown>;
  openDiagnosticWindow(): Promise<unknown>;
  onDiagnosticEntry(listener: (entry: DiagnosticEntry) => void): () => void;
  onDiagnosticEntriesCleared(listener: () => void): () => void;
}

export interface ActionBrowserSettings {
  rowKey: string;
  url: string;
  /** "1", "2" or "both". */
  target: string;
  priority: number;
  live: boolean;
}

/** The switchers and media sources as the controller last read them. */
export interface SwitcherConnectionState {
  status: 'loading' | 'ready' | 'error';
  connections: readonly object[];
  error?: string;
}

/** Whether rows cut switchers for real. */
export interface HardwareActionMode {
  live: boolean;
}

interface Refused {
  success: false;
  error: string;
}

export interface LocalNetwork {
  /** Where other computers reach this desktop. */
  origin: string;
  /** It is in no network. */
  isLoopback: boolean;
}

export interface HostedRequest {
  method: 'GET' | 'POST' | 'DELETE';
  path: string;
  body?: unknown;
}

export type Relayed = { success: true; data: unknown } | { success: false; error: string; statusCode?: number };

export type TeamBroadcastInfo =
  | { success: true; team: { name: string; broadcast_token: string }; publicBaseUrl: string }
  | { success: false; error: string };

/** BGRA with straight alpha. */
export interface PreviewFrame {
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

/** RGBA. */
export interface LiveInputFrame {
  xres: number;
  yres: number;
  data: Uint8ClampedArray<ArrayBuffer>;
}

export interface NdiStatus {
  /** Pictures and sound can leave this computer. */
  available: boolean;
  outputs: Record<string, NdiOutputStatus>;
  receiver: NdiReceiverStatus;
}

export interface NdiReceiverStatus {
  state: string;
  source: NdiSource | null;
  frames: number;
  droppedFrames: number;
  targetBufferMs: number;
  lastFrameAt: string | null;
}

export interface NdiBufferSettings {
  mode: BufferMode;
  /** Buffers grow by themselves when there are gaps. */
  adaptive: boolean;
  /** Without it, that of the mode; the same goes for the buffers of the outputs. */
  targetBufferMs?: number;
  outputs: Record<string, { fps: number; videoBufferMs?: number; audioBufferMs?: number }>;
}

/** 48 kHz; the two channels by turns. */
export interface MicrophonePacket {
  outputId: string;
  inputId: string;
  sampleRate: number;
  channels: number;
  samples: Float32Array;
}

export interface MicrophoneStatus {
  outputId: string;
  inputId: string;
  name: string;
  gain: number;
  muted: boolean;
  /** Blocks of 200 ms in which it had nothing to say. */
  underflows: number;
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

export interface RtmpConfig {
  streamName: string;
  server: string;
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

declare global {
  interface Window {
    torvaDesktop?: DesktopBridge;
  }
}

export const desktop = window.torvaDesktop;

/** The clipboard needs a secure address; the desktop's doesn't. */
export async function copyText(text: string): Promise<void> {
  if (desktop) await desktop.copyText(text);
  else await navigator.clipboard.writeText(text);
}
