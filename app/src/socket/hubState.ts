import type { DefaultEventsMap, Server, Socket } from 'socket.io';
import type { Output } from '../../shared/air.ts';
import type { HubEvents, HubMessages } from '../../shared/hubEvents.ts';
import type { Sent } from '../../shared/looseValues.ts';
import type { GraphicCommand } from '../../shared/protocol.ts';
import type { GUEST } from './rooms.ts';

/** What the hub found out about a socket when it connected; its handlers read nothing else. */
export interface HubSocketState {
  isRenderClient: boolean;
  /** The account that it acts for, or `guest`. */
  userId?: number | typeof GUEST;
  /** The output that a render page shows; previews have none. */
  output?: Output;
  /** The page goes out to receivers, and speaks for every other page of its output. */
  isPainted?: boolean;
  /** On the server's steady clock: from then on it hears all that is relayed. */
  connectedAt: number;
  /** Clips that it was given back since then. */
  broughtBack?: Set<string>;
  /** What it could not show. */
  failed?: WeakSet<GraphicCommand>;
  /** What it shows and nobody knows is judged later. */
  isAskedLater?: boolean;
  roomName: string;
  /** Opened by an address that many may know, as a team's is: it is told, and neither obeyed nor believed. */
  isTeamBroadcast: boolean;
  broadcastToken?: string;
  teamRoomName?: string;
  isLocalDisplay: boolean;
  /** Where it hears the music players of its account; guests have none. */
  musicRoom?: string;
  /** A controller that can carry out commands: when somebody last used it, on the server's steady clock. */
  usedAt?: number;
  /** It didn't answer, and hasn't said anything since. */
  isSilent?: boolean;
}

/** What a page told by an event, as the hub hears it: anybody can connect, and send anything. */
export type Heard<Event extends keyof HubMessages> = Sent<Parameters<HubMessages[Event]>[0]>;
export type HubListeners = { [Event in keyof HubMessages]: (told: Heard<Event>, answer: unknown) => void };
export type HubServer = Server<HubListeners, HubEvents, DefaultEventsMap, HubSocketState>;
export type HubSocket = Socket<HubListeners, HubEvents, DefaultEventsMap, HubSocketState>;

/** The account behind a socket, or undefined. */
export function accountOf({ data: { userId } }: HubSocket): number | undefined {
  return typeof userId === 'number' ? userId : undefined;
}

export function pagesIn(io: HubServer, room: string): HubSocket[] {
  const { sockets, adapter } = io.of('/');
  return [...(adapter.rooms.get(room) ?? [])].flatMap((id) => sockets.get(id) ?? []);
}
