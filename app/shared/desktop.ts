import type { DiagnosticEntry } from './diagnostics.ts';
import type { NdiMediaStartedEvent } from './media.ts';
import type { NdiMusicCommand } from './music.ts';
import type {
  LiveInputFrame,
  MicrophoneConfig,
  MicrophoneControls,
  MicrophonePacket,
  MicrophoneTarget,
  NdiBufferSettings,
  NdiSource,
  NdiStatus,
  OutputAudioControls,
  PreviewFrame,
  RtmpConfig,
  RtmpProfileStore,
  RtmpStatus,
  TestPatternCommand,
} from './outputs.ts';
import type { DesktopUpdateState } from './updates.ts';

/** The event by which a page on the desktop hears that it held back its window, and that nobody was asked. */
export const WINDOW_HELD = 'torva-window-held';

/** What the desktop's own pages ask of it, by channel: what they give, and what they get. */
export interface DesktopRequests {
  'ndi:get-status': () => NdiStatus;
  'ndi:list-sources': () => NdiSource[];
  /** Starts the outputs too, where they don't run. */
  'ndi:refresh-sources': () => NdiSource[];
  'ndi:start-live-input': (source: NdiSource) => unknown;
  'ndi:stop-live-input': () => unknown;
  'ndi:start-render-preview': (output: string) => unknown;
  'ndi:stop-render-preview': (output: string) => unknown;
  'ndi:music-control': (command: NdiMusicCommand) => true;
  'ndi:set-buffer-settings': (settings: NdiBufferSettings) => NdiBufferSettings;
  /** The clips of the outputs on this computer's speakers. */
  'ndi:set-local-audio-enabled': (enabled: boolean) => unknown;
  'ndi:output-audio-controls': (controls: OutputAudioControls) => unknown;
  /** A new microphone is muted; one that is there already begins anew. */
  'ndi:microphone-configure': (microphone: MicrophoneConfig) => unknown;
  'ndi:microphone-controls': (controls: MicrophoneControls) => unknown;
  'ndi:microphone-stop': (microphone: MicrophoneTarget) => boolean;
  'ndi:test-pattern-control': (command: TestPatternCommand) => unknown;

  'rtmp:get-config': () => RtmpConfig;
  'rtmp:get-status': () => RtmpStatus;
  'rtmp:save-config': (config: RtmpConfig) => unknown;
  'rtmp:connect': (config: RtmpConfig) => unknown;
  'rtmp:disconnect': () => unknown;
  'rtmp:list-profiles': () => RtmpProfileStore;
  'rtmp:create-profile': () => RtmpProfileStore;
  'rtmp:select-profile': (id: string) => RtmpProfileStore;
  'rtmp:delete-profile': (id: string) => RtmpProfileStore;

  'get-team-broadcast-info': () => TeamBroadcastInfo;
  'send-team-broadcast-update': (update: object) => Relayed;
  'send-team-stage-timer-update': (update: { teamBroadcastToken: string; active: boolean; state?: object }) => Relayed;
  'playlist-scheduler-request': (request: HostedRequest) => Relayed;
  'chat-request': (request: HostedRequest) => Relayed;

  /** Opens a row's web page on the outputs, or in a window for the operator. */
  'action-browser:open': (settings: ActionBrowserSettings) => true;
  'action-browser:target': (rowKey: string, target: string) => void;
  'action-browser:priority': (rowKey: string, priority: number) => void;
  'action-browser:stop': (rowKey: string) => void;
  /** The row whose page is seen on the outputs. */
  'action-browser:get-live-row': () => string | null;
  /** From the window with the page. */
  'action-browser:command': (name: 'go' | 'back' | 'forward' | 'reload', address?: string) => void;

  'desktop:sign-in': (credentials: { email: string; password: string }) => { success: boolean; error?: string };
  /** Who is signed in and yet finds the sign-in page, and why; null when nobody is. */
  'desktop:get-failed-start': () => { email: string; reason: string } | null;
  /** Takes whoever is signed in to the controller, or fails again. */
  'desktop:try-again': () => unknown;
  /** Where accounts are made; settles when the service there answers. */
  'desktop:get-website': () => { address: string; isOwn: boolean };
  'desktop:sign-out': () => unknown;
  /** For the account that is signed in on this desktop. */
  'desktop:set-password': (password: string) => unknown;

  'switcher:get-connection-state': () => SwitcherConnectionState;
  'switcher:publish-connection-state': (state: Omit<SwitcherConnectionState, 'updatedAt'>) => unknown;
  'hardware-actions:get-mode': () => HardwareActionMode;
  'hardware-actions:set-mode': (live: boolean) => { success: true; state: HardwareActionMode } | Refused;

  'select-media-folder': () => { cancelled: boolean; path: string | null };
  'export-render:select-folder': (start?: string) => { cancelled: boolean; path: string | null };
  'export-render:open-folder': (path: string) => unknown;
  'copy-text': (text: string) => unknown;
  'get-app-version': () => string;
  'get-local-network-info': () => LocalNetwork;

  'updates:get-state': () => DesktopUpdateState;
  'updates:check': () => DesktopUpdateState;
  'updates:install': () => DesktopUpdateState;

  'diagnostics:get-entries': () => DiagnosticEntry[];
  'diagnostics:report': (entry: Partial<DiagnosticEntry>) => unknown;
  'diagnostics:clear': () => unknown;
  'diagnostics:open-window': () => unknown;
  'diagnostics:set-always-on-top': (enabled: boolean) => unknown;
}

/** What they tell it without waiting for an answer. */
export interface DesktopMessages {
  'ndi:microphone-audio': [packet: MicrophonePacket];
  'ndi:ack-frame': [sequence: number];
  'ndi:render-preview-ack': [sequence: number];
  'action-browser:input': [input: GuestInput];
}

/** What the desktop tells them. */
export interface DesktopEvents {
  'ndi:status': [status: NdiStatus];
  'ndi:sources': [sources: NdiSource[]];
  'ndi:frame': [frame: LiveInputFrame];
  'ndi:media-started': [started: NdiMediaStartedEvent];
  /** Its picture comes deflated. */
  'ndi:render-preview-frame': [frame: PreviewFrame];
  'rtmp:status': [status: RtmpStatus];
  'action-browser:live-row': [rowKey: string | null];
  'action-browser:state': [state: BrowserState];
  'action-browser:picture': [jpeg: Uint8Array];
  'switcher:connection-state': [state: SwitcherConnectionState];
  'hardware-actions:mode-changed': [mode: HardwareActionMode];
  'updates:state': [state: DesktopUpdateState];
  'diagnostics:entry': [entry: DiagnosticEntry];
  'diagnostics:entries-cleared': [];
}

/** The page's end of all this. */
export interface BridgeLink {
  request<Channel extends keyof DesktopRequests>(
    channel: Channel,
    ...values: unknown[]
  ): Promise<ReturnType<DesktopRequests[Channel]>>;
  send<Channel extends keyof DesktopMessages>(channel: Channel, ...values: DesktopMessages[Channel]): void;
  on<Channel extends keyof DesktopEvents>(
    channel: Channel,
    take: (...values: DesktopEvents[Channel]) => void,
  ): () => void;
  /** A member of the bridge that makes this request. */
  asking<Channel extends keyof DesktopRequests>(
    channel: Channel,
  ): (...values: Parameters<DesktopRequests[Channel]>) => Promise<ReturnType<DesktopRequests[Channel]>>;
  /** A member of the bridge that has a listener told of this, until what it gives back is called. */
  hearing<Channel extends keyof DesktopEvents>(
    channel: Channel,
  ): (listener: (...values: DesktopEvents[Channel]) => void) => () => void;
}

export interface ActionBrowserSettings {
  rowKey: string;
  url: string;
  /** "1", "2" or "both". */
  target: string;
  priority: number;
  live: boolean;
}

/** What the window around a row's web page shows. */
export interface BrowserState {
  url: string;
  back: boolean;
  forward: boolean;
  loading: boolean;
  error: string;
}

/** What somebody does with mouse and keyboard in a picture of the page. */
export type GuestInput =
  | { kind: 'mouse'; action: 'move' | 'press' | 'release'; x: number; y: number; button: number; clicks: number }
  | { kind: 'wheel'; x: number; y: number; deltaX: number; deltaY: number }
  | { kind: 'key'; action: 'press' | 'release'; key: string; code: string; keyCode: number; modifiers: number };

/** The switchers and media sources as the controller last read them, for every window. */
export interface SwitcherConnectionState {
  status: 'loading' | 'ready' | 'error';
  connections: readonly object[];
  error?: string;
  updatedAt: number;
}

/** Whether rows cut switchers for real. Every start begins in rehearsal. */
export interface HardwareActionMode {
  live: boolean;
  mode: 'live' | 'rehearsal';
  updatedAt: number;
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

export interface Refused {
  success: false;
  error: string;
  statusCode?: number;
}

export type Relayed = { success: true; data: unknown } | Refused;

export interface BroadcastTeam {
  name: string;
  broadcast_token: string;
}

export type TeamBroadcastInfo = { success: true; team: BroadcastTeam; publicBaseUrl: string } | Refused;
