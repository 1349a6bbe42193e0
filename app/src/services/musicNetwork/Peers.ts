import type { MusicDeviceListItem } from '../../../shared/musicDevices.ts';
import { asText, recordOf } from '../../utils/looseValues.ts';
import { isPrivateAddress, plainAddress } from '../../utils/web/privateAddress.ts';
import { isPeerPort, type PeerAddress } from './requestPeer.ts';

export const PROTOCOL = 'torva-music-1';
const MOST_PEERS = 128;
const SILENT_MS = 20_000;
const NODE_ID = /^[\da-f-]{36}$/i;

/** Another desktop of the network. */
export interface MusicPeer extends PeerAddress {
  nodeId: string;
  name: string;
  /** A music player is open there. */
  active: boolean;
  /** When it was last heard of, in milliseconds since this process began. */
  seen: number;
}

/** One that may control the players of a room here, and be controlled from there. */
export interface MusicPairing extends MusicPeer {
  /** Known to both, so that each takes the other's messages. */
  token: string;
  roomName: string;
}

/** What a desktop told of itself, or undefined when no desktop tells this. */
function peerFrom(info: unknown, address: string): MusicPeer | undefined {
  const { protocol, nodeId, name, port, active } = recordOf(info);
  const isNode = protocol === PROTOCOL && typeof nodeId === 'string' && NODE_ID.test(nodeId);
  if (!isNode || !isPeerPort(port) || !isPrivateAddress(address)) return undefined;
  return {
    nodeId,
    port,
    address: plainAddress(address),
    name: asText(name).slice(0, 80) || 'Torva Music Player',
    active: active === true,
    seen: performance.now(),
  };
}

const isSilent = ({ seen }: MusicPeer) => performance.now() - seen >= SILENT_MS;

/** The other desktops that were heard of, and those that are paired with this one. */
export class Peers {
  private readonly heard = new Map<string, MusicPeer>();
  private readonly paired = new Map<string, MusicPairing>();

  constructor(private readonly ownId: string) {}

  /** Another desktop as it describes itself; undefined for what is no description, or this desktop's own. */
  read(info: unknown, address: string): MusicPeer | undefined {
    const peer = peerFrom(info, address);
    return peer?.nodeId === this.ownId ? undefined : peer;
  }

  /** Whether the peer was taken: nobody proves what he tells of himself, so a paired one can't be moved by it. */
  remember(peer: MusicPeer): boolean {
    const pairing = this.paired.get(peer.nodeId);
    if (pairing && (pairing.address !== peer.address || pairing.port !== peer.port)) return false;
    if (this.heard.size >= MOST_PEERS && !this.heard.has(peer.nodeId)) return false;
    this.heard.set(peer.nodeId, peer);
    return true;
  }

  /** Also takes a peer that moved: it has just shown who it is. */
  pair(peer: MusicPeer, token: string, roomName: string): void {
    for (const { nodeId, address, port } of this.paired.values()) {
      // a desktop that was started again is another node at the same place
      if (address === peer.address && port === peer.port) this.paired.delete(nodeId);
    }
    this.paired.set(peer.nodeId, { ...peer, token, roomName });
    this.heard.set(peer.nodeId, peer);
  }

  known(nodeId: string): MusicPeer | undefined {
    return this.heard.get(nodeId);
  }

  pairing(nodeId: string): MusicPairing | undefined {
    return this.paired.get(nodeId);
  }

  pairings(): MusicPairing[] {
    return [...this.paired.values()];
  }

  forgetSilent(): void {
    for (const peer of this.heard.values()) if (isSilent(peer)) this.heard.delete(peer.nodeId);
  }

  devices(roomName: string): MusicDeviceListItem[] {
    return [...this.heard.values()]
      .filter((peer) => peer.active && !isSilent(peer))
      .map(({ nodeId, name, address, port }) => ({
        deviceId: `lan:${nodeId}`,
        name,
        platform: `${address}:${port}`,
        network: true,
        paired: this.paired.get(nodeId)?.roomName === roomName,
      }));
  }
}
