/*
 * Answers other computers' requests under one route prefix and lets pages in on the operator's
 * word. A request must come from a private address; after that `/info` is open, `/connect` trades
 * the operator's approval for a token, and `/rpc` needs that token for commands and states. The
 * pairing kept in `peers` ties a later message to the room chosen at connecting, so the sender
 * never names a room. Whatever is refused is thrown, and leaves `handle` as an exception instead
 * of a JSON answer.
 */
import { randomBytes, timingSafeEqual } from 'node:crypto';
import type { Request, Response } from 'express';
import {
  APPROVE_FIRST,
  isMusicAction,
  type MusicAction,
  type MusicNodeInfo,
  type MusicPairingRequest,
  type MusicRemoteState,
} from '../../../shared/musicDevices.ts';
import { refusal } from '../../utils/errors.ts';
import { isRecord } from '../../utils/looseValues.ts';
import { isPrivateAddress, plainAddress } from '../../utils/web/privateAddress.ts';
import { Approvals, type Decision, SAID_NO } from './Approvals.ts';
import { PairingAttempts } from './PairingAttempts.ts';
import { type MusicPairing, type Peers, PROTOCOL } from './Peers.ts';
import { ROOT } from './requestPeer.ts';

/**
 * In bytes, as Content-Length counts them: exactly 1,048,576 still passes, one more is refused.
 */
const LONGEST_BODY = 1_048_576;

/** How the network reaches the players of this computer. */
export interface MusicHooks<Player> {
  /** A player that other computers may control, of this room or of any. */
  getPlayer(roomName?: string): Player | undefined;
  deliverCommand(player: Player, command: { action: MusicAction; value: unknown }): void;
  deliverState(roomName: string, state: MusicRemoteState): void;
  askOperator(player: Player, asker: MusicPairingRequest): Promise<Decision>;
}

interface Node {
  info(): MusicNodeInfo;
  changed(): void;
}

/** Where other computers come in: everybody may look, whoever the operator let in may control. */
export class PeerDoor<Player extends { roomName: string }> {
  private readonly attempts = new PairingAttempts();
  private readonly approvals = new Approvals();
  /** The rooms of pages that were let in, for when they come back. */
  private readonly pages = new Map<string, string>();

  constructor(
    private readonly peers: Peers,
    private readonly hooks: MusicHooks<Player>,
    private readonly node: Node,
  ) {}

  handle(request: Request, response: Response): void {
    response.json(this.answer(request));
  }

  private answer(request: Request): object {
    const address = plainAddress(request.socket.remoteAddress ?? '');
    if (!isPrivateAddress(address)) throw refusal('LAN music access only', 403);
    const route = request.path.replace(ROOT, '');
    if (request.method === 'GET' && route === '/info') return this.node.info();
    const isTooLong = Number(request.headers['content-length']) > LONGEST_BODY;
    if (request.method !== 'POST' || !isRecord(request.body) || isTooLong) throw refusal('Invalid music request');
    if (route === '/connect') return { token: this.connect(request.body, address) };
    // The pairing is looked up before the route is judged, so an unpaired caller gets 403 for an
    // unknown route too, and only a paired one learns that it is 404.
    const pairing = this.pairingOf(request, address);
    if (route !== '/rpc') throw refusal('Not found', 404);
    this.receive(request.body, pairing);
    return { ok: true };
  }

  /**
   * Takes at least two calls for a newcomer. The first starts the question to the operator and
   * fails with 409 at once, since the answer is built synchronously and can't wait for a person; a
   * later call finds the approval and gets the token.
   */
  private connect(body: Record<string, unknown>, address: string): string {
    const player = this.letTry(address);
    // Protocol and activity are set after the spread, so they override whatever the body says;
    // node id, name and port do come from the body, while the address is the socket's. Undefined
    // comes back for a malformed id, a bad port or this desktop's own id.
    const peer = this.peers.read({ ...body, protocol: PROTOCOL, active: true }, address);
    if (!peer) throw refusal('Invalid peer');
    const { nodeId, name } = peer;
    const asker = { nodeId, name, address };
    if (!this.approvals.isAccepted(asker)) {
      void this.approvals.ask(asker, () => this.hooks.askOperator(player, asker));
      throw refusal(APPROVE_FIRST, 409);
    }
    // Used up before the token is made, so that one approval pays for one pairing.
    this.approvals.useUp(asker);
    // 32 random bytes, written as 64 hex digits.
    const token = randomBytes(32).toString('hex');
    this.peers.pair(peer, token, player.roomName);
    this.node.changed();
    return token;
  }

  /**
   * Unlike `connect`, this waits for the operator. Undefined as the decision means that approval
   * is still needed, any other falsy one that it was denied. A page once let in gets its room back
   * without counting as an attempt.
   */
  async admitPage(page: MusicPairingRequest): Promise<string> {
    const name = `${page.address} ${page.nodeId}`;
    const room = this.pages.get(name);
    if (room) return room;
    const player = this.letTry(page.address);
    const decision = await this.approvals.ask(page, () => this.hooks.askOperator(player, page));
    if (!decision) throw refusal(decision === undefined ? APPROVE_FIRST : SAID_NO, 403);
    this.approvals.useUp(page);
    this.pages.set(name, player.roomName);
    return player.roomName;
  }

  /**
   * The attempt is counted before a player is looked for, so tries made while no player is open
   * use up the allowance as well.
   */
  private letTry(address: string): Player {
    if (this.attempts.isOneTooMany(address)) throw refusal('Too many connection attempts. Wait a minute.', 429);
    const player = this.hooks.getPlayer();
    if (!player) throw refusal('Music player is not open.', 409);
    return player;
  }

  /**
   * Id, address and token must all fit. The refusal is the same whichever of them fails, and a
   * body without a node id simply finds no pairing.
   */
  private pairingOf({ body, headers }: Request, address: string): MusicPairing {
    const pairing = this.peers.pairing(String(body.nodeId));
    const token = (headers.authorization ?? '').replace(/^Bearer /, '');
    if (pairing?.address === address && isSame(pairing.token, token)) return pairing;
    throw refusal('Music player is not paired', 403);
  }

  private receive({ type, action, value, state }: Record<string, unknown>, pairing: MusicPairing): void {
    const { nodeId, name, roomName } = pairing;
    if (type === 'command' && isMusicAction(action)) {
      const player = this.hooks.getPlayer(roomName);
      if (!player) throw refusal('Music player is not open', 409);
      this.hooks.deliverCommand(player, { action, value });
    } else if (type === 'state' && isRecord(state)) {
      // Device id and name come last in the spread, so the pairing's values replace those in the
      // state and a peer can't report as another one.
      this.hooks.deliverState(roomName, { ...state, deviceId: `lan:${nodeId}`, name });
    } else throw refusal('Unsupported music message');
  }
}

function isSame(secret: string, given: string): boolean {
  // `timingSafeEqual` throws on buffers of unequal length, hence the length check in front of it.
  const [a, b] = [Buffer.from(secret), Buffer.from(given)];
  return a.length === b.length && timingSafeEqual(a, b);
}
