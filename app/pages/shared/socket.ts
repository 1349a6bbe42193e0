import { io, type Socket } from 'socket.io-client';

/** The page's one event channel; the session cookie or the desktop's account says whose it is. */
export function openSocket(auth: Record<string, unknown> = {}): Socket {
  return io({ auth, transports: ['websocket', 'polling'], reconnectionDelay: 250, reconnectionDelayMax: 2000 });
}
