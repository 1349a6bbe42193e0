import { randomUUID } from 'node:crypto';
import { EventEmitter } from 'node:events';
import { isIPv4 } from 'node:net';
import { hostname } from 'node:os';
import type { Request, Response } from 'express';
import {
  isMusicAction,
  type MusicDeviceListItem,
  type MusicNodeInfo,
  type MusicPairingRequest,
} from '../../../shared/musicDevices.ts';
import { asText, recordOf } from '../../utils/looseValues.ts';
import { isPrivateAddress } from '../../utils/web/privateAddress.ts';
import { Discovery, type DiscoveryPlace } from './Discovery.ts';
import { type MusicHooks, PeerDoor } from './PeerDoor.ts';
import { type MusicPairing, Peers, PROTOCOL } from './Peers.ts';
import { type PeerAddress, requestPeer } from './requestPeer.ts';

const TICK_MS = 5000;
const DEFAULT_PORT = 9156;

const nodeOf = (targetId: unknown) => asText(targetId).replace(/^lan:/, '');
const nameOf = ({ address, port }: PeerAddress) => `${address}:${port}`;

interface Surroundings<Player> {
  hooks: MusicHooks<Player>;
  /** Where it finds the others; without it they are added by their address. */
  discovery?: DiscoveryPlace | undefined;
}

/** The music players of other desktops in the network: who is there, who is paired, and what they tell each other. */
export class MusicNetworkService<Player extends { roomName: string }> extends EventEmitter<{
  changed: [];
  listening: [];
}> {
  readonly nodeId = randomUUID();
  private port = DEFAULT_PORT;
  private readonly hooks: MusicHooks<Player>;
  private readonly peers = new Peers(this.nodeId);
  private readonly door: PeerDoor<Player>;
  private readonly discovery: Discovery | undefined;
  /** Where the operator added a desktop by its address. */
  private readonly added = new Map<string, PeerAddress>();
  /** The newest state for each pairing that is being told one. */
  private readonly untold = new Map<string, object>();
  private ticking: NodeJS.Timeout | undefined;

  constructor({ hooks, discovery }: Surroundings<Player>) {
    super();
    this.hooks = hooks;
    this.door = new PeerDoor(this.peers, hooks, {
      info: () => this.info(),
      changed: () => this.emit('changed'),
    });
    this.discovery = discovery && new Discovery(discovery);
    this.discovery?.on('advert', (advert, address) => this.remember(advert, address));
    this.discovery?.on('listening', () => {
      this.announce();
      this.emit('listening');
    });
  }

  info(): MusicNodeInfo {
    const active = this.hooks.getPlayer() !== undefined;
    return { protocol: PROTOCOL, nodeId: this.nodeId, name: `Torva ${hostname()}`, port: this.port, active };
  }

  devices(roomName: string): MusicDeviceListItem[] {
    return this.peers.devices(roomName);
  }

  start(port: number): void {
    if (this.ticking) return;
    this.port = port;
    this.discovery?.open();
    this.ticking = setInterval(() => this.tick(), TICK_MS).unref();
  }

  announce(): void {
    this.discovery?.announce(this.info());
  }

  close(): void {
    clearInterval(this.ticking);
    this.ticking = undefined;
    this.discovery?.close();
  }

  /** Answers whether a desktop's description was taken. */
  remember(info: unknown, address: string): boolean {
    const peer = this.peers.read(info, address);
    const isTaken = peer !== undefined && this.peers.remember(peer);
    if (isTaken) this.emit('changed');
    return isTaken;
  }

  /** Adds a desktop that discovery doesn't reach, and answers its device id. */
  async addAddress(text: unknown): Promise<string> {
    const [, address = '', port = String(DEFAULT_PORT)] = /^([\d.]+)(?::(\d+))?$/.exec(asText(text).trim()) ?? [];
    if (!isIPv4(address) || !isPrivateAddress(address)) {
      throw new Error('Enter a private IPv4 address, optionally with a port.');
    }
    const place = { address, port: Number(port) };
    const info = await requestPeer(place, 'GET', '/info');
    if (!this.remember(info, address)) {
      throw new Error('This address is this computer or is not a compatible Torva Music Player.');
    }
    this.added.set(nameOf(place), place);
    return `lan:${info.nodeId}`;
  }

  /** Pairs the players of a room with another desktop, once its operator has said yes. */
  async connect(targetId: unknown, roomName: string): Promise<true> {
    const peer = this.peers.known(nodeOf(targetId));
    if (!peer) throw new Error('Music player is offline.');
    const { nodeId, name, port } = this.info();
    const { token } = await requestPeer(peer, 'POST', '/connect', { nodeId, name, port });
    if (typeof token !== 'string' || token.length !== 64) throw new Error('Invalid pairing response');
    this.peers.pair(peer, token, roomName);
    this.emit('changed');
    return true;
  }

  async command(roomName: string, targetId: unknown, payload: unknown): Promise<void> {
    const pairing = this.peers.pairing(nodeOf(targetId));
    if (pairing?.roomName !== roomName) throw new Error('Connect to this music player first.');
    const { action, value } = recordOf(payload);
    if (!isMusicAction(action)) throw new Error('Unsupported music command');
    const command = { nodeId: this.nodeId, type: 'command', action, value };
    await requestPeer(pairing, 'POST', '/rpc', command, pairing.token);
  }

  /** Nothing waits for those who follow, and to a slow one the newest state goes next: commands would wait behind many. */
  publishState(roomName: string, state: Record<string, unknown>): void {
    for (const pairing of this.peers.pairings()) {
      if (pairing.roomName !== roomName) continue;
      const isTelling = this.untold.has(pairing.token);
      this.untold.set(pairing.token, state);
      if (!isTelling) void this.tell(pairing);
    }
  }

  private async tell(pairing: MusicPairing): Promise<void> {
    const { token } = pairing;
    let state: object | undefined;
    do {
      state = this.untold.get(token);
      await requestPeer(pairing, 'POST', '/rpc', { nodeId: this.nodeId, type: 'state', state }, token).catch(() => {});
    } while (state !== this.untold.get(token));
    this.untold.delete(token);
  }

  /** Lets a page of another computer control the music, once the operator has said yes. Answers whose music that is. */
  admitPage(page: MusicPairingRequest): Promise<string> {
    return this.door.admitPage(page);
  }

  handle(request: Request, response: Response): void {
    this.door.handle(request, response);
  }

  /** Added and paired desktops are asked as well, so that they stay where announcements don't come through. */
  private tick(): void {
    this.peers.forgetSilent();
    this.announce();
    const paired = this.peers.pairings().map((pairing) => [nameOf(pairing), pairing] as const);
    for (const place of new Map([...this.added, ...paired]).values()) {
      requestPeer(place, 'GET', '/info')
        .then((info) => this.remember(info, place.address))
        .catch(() => {});
    }
    this.emit('changed');
  }
}
