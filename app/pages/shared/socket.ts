import { io, type Socket } from 'socket.io-client';
import type { HubEvents, HubMessages } from '../../shared/hubEvents.ts';

export type HubSocket = Socket<HubEvents, HubMessages>;

/** The page's one event channel; the session cookie or the desktop's account says whose it is. */
export function openSocket(auth: Record<string, unknown> = {}): HubSocket {
  return io({ auth, transports: ['websocket', 'polling'], reconnectionDelay: 250, reconnectionDelayMax: 2000 });
}

const LONGEST_TEXT = 20_000;

/** A message without pictures that somebody wrote into a field: the hub hangs up on whoever sends a megabyte at once. */
export const withoutPictures = <Message>(message: Message): Message =>
  JSON.parse(
    JSON.stringify(message, (_key, value) =>
      typeof value === 'string' && value.length > LONGEST_TEXT ? undefined : value,
    ),
  );
