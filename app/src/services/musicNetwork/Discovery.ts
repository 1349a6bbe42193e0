/*
 * Sends and receives small JSON adverts over UDP, by multicast and by broadcast, on the private
 * networks of this computer. Opening binds one socket and reports when it listens; announcing
 * queues behind that and behind earlier announcements. Received adverts are passed on unjudged,
 * with the sender's address, for the listener to check.
 */
import { createSocket, type Socket } from 'node:dgram';
import { EventEmitter } from 'node:events';
import type { networkInterfaces } from 'node:os';
import { codeOf, messageOf } from '../../utils/errors.ts';
import { parseJson } from '../../utils/looseValues.ts';
import { privateNetworks } from './privateNetwork.ts';

export const GROUP = '239.255.91.56';
export const DISCOVERY_PORT = 9157;
const LONGEST_ADVERT = 1024;

export interface DiscoveryPlace {
  port: number;
  interfaces: typeof networkInterfaces;
}

interface DiscoveryEvents {
  listening: [];
  advert: [advert: unknown, address: string];
}

/** Tells the private networks of this computer that it is there, and hears others do the same. */
export class Discovery extends EventEmitter<DiscoveryEvents> {
  private socket: Socket | undefined;
  /**
   * The end of the queue of announcements. Two running at once would change the socket's multicast
   * interface under each other.
   */
  private sent = Promise.resolve();

  constructor(private readonly place: DiscoveryPlace) {
    super();
  }

  open(): void {
    const socket = createSocket({ type: 'udp4', reuseAddr: true });
    this.socket = socket;
    socket.on('error', (error) => {
      console.warn('[Music Network] Discovery unavailable:', codeOf(error) ?? messageOf(error));
      // An error of an earlier socket must not close one that was opened since.
      if (this.socket === socket) this.close();
    });
    socket.on('message', (text, { address }) => {
      if (text.length <= LONGEST_ADVERT) this.emit('advert', parseJson(text.toString(), undefined), address);
    });
    // If binding fails this never resolves, but the error handler closes the socket, and announce
    // then returns at once.
    const bound = new Promise<void>((done) => socket.bind(this.place.port, '0.0.0.0', done));
    this.sent = bound.then(() => {
      // A TTL of 1 keeps multicast messages from passing a router.
      ignoringFailure(() => socket.setMulticastTTL(1));
      ignoringFailure(() => socket.setBroadcast(true));
      this.emit('listening');
    });
    socket.unref();
  }

  /** Through one network after the other: a message leaves by the interface that is set at that moment. */
  announce(advert: object): void {
    const { socket } = this;
    if (!socket) return;
    const text = JSON.stringify(advert);
    this.sent = this.sent.then(async () => {
      for (const { address, broadcast } of privateNetworks(this.place.interfaces)) {
        // fails where it was joined before
        ignoringFailure(() => socket.addMembership(GROUP, address));
        const isReady = ignoringFailure(() => socket.setMulticastInterface(address));
        if (isReady) await this.send(socket, text, GROUP);
        // Broadcast goes out even where the multicast interface couldn't be set.
        await this.send(socket, text, broadcast);
      }
    });
  }

  close(): void {
    const { socket } = this;
    this.socket = undefined;
    if (socket) ignoringFailure(() => socket.close());
  }

  private send(socket: Socket, text: string, address: string): Promise<void> {
    return new Promise((done) => {
      // Closed or replaced while this waited in the queue: it resolves without sending, so the
      // rest of the queue runs on.
      if (this.socket !== socket) return done();
      // The callback also comes when sending fails, and its error is dropped: one unreachable
      // network doesn't stop the others.
      const isSending = ignoringFailure(() => socket.send(text, this.place.port, address, () => done()));
      if (!isSending) done();
    });
  }
}

/** Networks vanish at any moment; the next announcement finds those that are there. */
function ignoringFailure(attempt: () => void): boolean {
  try {
    attempt();
    return true;
  } catch {
    return false;
  }
}
