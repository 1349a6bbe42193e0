/*
 * Handles the requests that join this computer's music with others on the network. A socket with
 * an account registers as a player with the relay, while one without is checked and only let into
 * a room. Adding and connecting to other computers need an account and a socket on this computer.
 * Failures are thrown as errors, and `acknowledge` turns them into the answer.
 */
import { callerOf, hasNamedThisComputer } from '../middleware/localOperator.ts';
import { messageOf } from '../utils/errors.ts';
import { asText, recordOf } from '../utils/looseValues.ts';
import { isPrivateAddress, plainAddress } from '../utils/web/privateAddress.ts';
import { accountOf, type Heard, type HubSocket } from './hubState.ts';
import { isOnThisComputer, type MusicRelay } from './MusicRelay.ts';

/** Brings the music here together with other computers: with their players, and with pages that they open here. */
export class MusicNeighbours {
  constructor(private readonly music: MusicRelay) {}

  /** Without an account a page can't be a player, but on another computer a remote control. */
  async register(socket: HubSocket, payload: Heard<'music:device-register'>, answer: unknown): Promise<void> {
    const register = async () => {
      if (accountOf(socket) === undefined) await this.letIn(socket, payload);
      else this.music.registerMusicDevice(socket, payload);
      return { ok: true };
    };
    // `acknowledge` does no work without a callback, but a page must be registered even if it
    // passes none, so an empty one stands in.
    await acknowledge(typeof answer === 'function' ? answer : () => {}, register);
  }

  tellStatus(socket: HubSocket): void {
    if (this.networkOf(socket)) socket.emit('music:network-status', { enabled: true });
  }

  async add(socket: HubSocket, payload: Heard<'music:network-add'>, answer: unknown): Promise<void> {
    const { address } = recordOf(payload);
    // `needNetwork` is called inside the async function so that its error reaches the page as an
    // answer instead of escaping from `add`.
    await acknowledge(answer, async () => ({ targetId: await this.needNetwork(socket).addAddress(address) }));
  }

  async connect(socket: HubSocket, payload: Heard<'music:network-connect'>, answer: unknown): Promise<void> {
    const { targetId } = recordOf(payload);
    await acknowledge(answer, async () => {
      // The room is there only if `welcome` has run for this socket; `networkOf` has already made
      // sure of the account.
      await this.needNetwork(socket).connect(targetId, socket.data.musicRoom!);
      return { ok: true };
    });
  }

  /** Only the player on this computer connects others: it is the one that they control then. */
  private networkOf(socket: HubSocket) {
    return accountOf(socket) !== undefined && isOnThisComputer(socket) ? this.music.musicNetwork : undefined;
  }

  private needNetwork(socket: HubSocket) {
    const network = this.networkOf(socket);
    if (!network) throw new Error('LAN connection is available in the local desktop player only.');
    return network;
  }

  private async letIn(socket: HubSocket, payload: Heard<'music:device-register'>): Promise<void> {
    const { musicNetwork } = this.music;
    const address = plainAddress(socket.handshake.address);
    const caller = callerOf({ socket: { remoteAddress: address }, headers: socket.handshake.headers });
    const isNeighbour = isPrivateAddress(address) && hasNamedThisComputer(caller);
    // All three must hold: a network to join, a private address, and headers that pass the check
    // for having named this computer.
    if (!musicNetwork || !isNeighbour) throw new Error('LAN music access only');
    const { deviceId, name } = recordOf(payload);
    const nodeId = asText(deviceId).slice(0, 120);
    if (!nodeId) throw new Error('Invalid peer');
    const page = { nodeId, name: asText(name).slice(0, 80) || 'Torva Music Player', address };
    const roomName = await musicNetwork.admitPage(page);
    // The page may have left while it was being admitted; going on would give a room to a closed
    // socket.
    if (!socket.connected) return;
    // The page gets the room but no entry among the players, so it can send commands while any
    // state it reports is ignored.
    this.music.admit(socket, roomName);
    this.music.publishMusicDevices(roomName);
  }
}

/**
 * Answers with the result of the work or with `{ error }`. Without a callback the work isn't even
 * started.
 */
async function acknowledge(answer: unknown, work: () => Promise<object>): Promise<void> {
  if (typeof answer !== 'function') return;
  answer(await work().catch((error: unknown) => ({ error: messageOf(error) })));
}
