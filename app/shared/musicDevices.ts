/** What a music player can be told from another page or another computer. */
export const ACTIONS = [
  'toggle',
  'play',
  'pause',
  'next',
  'previous',
  'seek',
  'volume',
  'play-index',
  'load-playlist',
  'state',
] as const;
export type MusicAction = (typeof ACTIONS)[number];

export const isMusicAction = (action: unknown): action is MusicAction => ACTIONS.includes(action as MusicAction);

/** A player of this account, or one of another desktop in the network. */
export interface MusicDeviceListItem {
  /** Of another desktop it begins with `lan:`, and changes whenever that is started. */
  deviceId: string;
  name: string;
  /** What the player told; of another desktop its address. */
  platform: string;
  network?: true;
  /** Only of another desktop, which takes commands and tells its state once it is paired. */
  paired?: boolean;
}

export interface MusicDeviceCommand {
  /** The `deviceId` of the player. */
  targetId: string;
  action: MusicAction;
  value?: unknown;
  /** Passed on to the player; other desktops don't get it. */
  controllerId?: string;
}

/** What a player is told to do. */
export interface MusicRemoteCommand {
  action: MusicAction;
  value?: unknown;
  controllerId?: string;
}

/** What a player told of itself (`music:device-state`), and which one did. */
export interface MusicRemoteState {
  [told: string]: unknown;
  deviceId: string;
  name: string;
}

/** Somebody in the network wants to control the music here. Until the player's page says yes, he learns and changes nothing. */
export interface MusicPairingRequest {
  nodeId: string;
  name: string;
  address: string;
}

/** The error of an asker whom the operator there hasn't answered yet: ask again every 15 s, and stop at any other error. */
export const APPROVE_FIRST = 'Approve this computer in the music player, then connect again.';

/** How an acknowledgement tells what came of a request. */
export type MusicAnswer<Result> = (answer: Result | { error: string }) => void;

/** What pages tell the hub. */
export interface MusicRequests {
  /**
   * Makes the page a player of its account. A page of another computer without an account becomes a remote control: its
   * acknowledgement comes when the operator has answered the `music:pair-request`.
   */
  'music:device-register': (
    device: { deviceId: string; name?: string; platform?: string },
    answer?: MusicAnswer<{ ok: true }>,
  ) => void;
  /** Answered with `music:devices`. */
  'music:device-list': () => void;
  'music:device-command': (command: MusicDeviceCommand) => void;
  /** Only a registered player tells its state. */
  'music:device-state': (state: Record<string, unknown>) => void;
  /** Answered with `music:network-status` where the page may connect other desktops, else not at all. */
  'music:network-status': () => void;
  'music:network-add': (where: { address: string }, answer: MusicAnswer<{ targetId: string }>) => void;
  'music:network-connect': (which: { targetId: string }, answer: MusicAnswer<{ ok: true }>) => void;
}

/** What the hub tells pages. */
export interface MusicEvents {
  'music:devices': (devices: MusicDeviceListItem[]) => void;
  'music:remote-command': (command: MusicRemoteCommand) => void;
  'music:remote-state': (state: MusicRemoteState) => void;
  'music:network-status': (status: { enabled: true }) => void;
  /** A command to another desktop failed. */
  'music:network-error': (failure: { error: string }) => void;
  /** To a player on this computer. It comes once; after a reload of the player again, when the other one asks again. */
  'music:pair-request': (request: MusicPairingRequest, answer: (decision: { accept: boolean }) => void) => void;
}

/** How desktops describe themselves to each other: `GET /api/music-network/info`, and what they announce. */
export interface MusicNodeInfo {
  protocol: 'torva-music-1';
  nodeId: string;
  name: string;
  port: number;
  /** Whether a music player is open there. */
  active: boolean;
}
