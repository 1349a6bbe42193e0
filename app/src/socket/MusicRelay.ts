/*
 * Keeps the list of connected music players and carries commands to them and their states back to
 * the pages in their room. A socket must first be admitted to a room; registering then makes it a
 * player, and each change to the list is published to that room. On a desktop a network service
 * adds players of other computers: it calls back through the hooks to find a player, deliver to it
 * or ask its operator. Commands for its players go to it instead of to a socket.
 */
import { networkInterfaces } from 'node:os';
import { isMusicAction, type MusicPairingRequest } from '../../shared/musicDevices.ts';
import { config, isDesktopRuntime } from '../config/index.ts';
import type { Decision } from '../services/musicNetwork/Approvals.ts';
import { DISCOVERY_PORT } from '../services/musicNetwork/Discovery.ts';
import { MusicNetworkService } from '../services/musicNetwork/MusicNetworkService.ts';
import { messageOf } from '../utils/errors.ts';
import { asText, isRecord, recordOf } from '../utils/looseValues.ts';
import { isLoopback } from '../utils/web/ownAddress.ts';
import { accountOf, type Heard, type HubServer, type HubSocket } from './hubState.ts';
import { musicRoom } from './rooms.ts';

/** A music player's page. */
export interface MusicDevice {
  /**
   * Chosen by the page and kept over reconnects, unlike the socket's id; commands name their
   * target by it.
   */
  deviceId: string;
  socketId: string;
  roomName: string;
  name: string;
  platform: string;
  /** It plays on this computer, so other desktops may be paired with it. */
  networkEligible: boolean;
}

/** Many desktops are heard at nearly the same moment. */
const GATHERING_MS = 100;

export const isOnThisComputer = (socket: HubSocket) => isLoopback(socket.handshake.address);

/** Brings the pages of an account together with its music players, and on a desktop with those of the network. */
export class MusicRelay {
  /** By the id of their socket. */
  readonly musicDevices = new Map<string, MusicDevice>();
  /** Only desktops have one. */
  readonly musicNetwork: MusicNetworkService<MusicDevice> | undefined;
  /**
   * Set while a publication is pending.
   */
  private gathering: NodeJS.Timeout | undefined;

  constructor(private readonly io: HubServer) {
    // Elsewhere `musicNetwork` stays undefined, and the optional calls below do nothing.
    if (!isDesktopRuntime()) return;
    this.musicNetwork = new MusicNetworkService({
      hooks: {
        // Without a room the player on this computer that registered first is taken, as a Map
        // keeps the order of insertion.
        getPlayer: (roomName) =>
          this.findDevice((one) => one.networkEligible && (!roomName || one.roomName === roomName)),
        // Socket.IO puts each socket in a room named by its own id, so this reaches a single page.
        deliverCommand: ({ socketId }, command) => this.io.to(socketId).emit('music:remote-command', command),
        deliverState: (roomName, state) => this.io.to(roomName).emit('music:remote-state', state),
        askOperator: (player, asker) => this.askOperator(player, asker),
      },
      discovery: config.hasMusicDiscovery ? { port: DISCOVERY_PORT, interfaces: networkInterfaces } : undefined,
    });
    this.musicNetwork.on('changed', () => {
      // The first change starts the timer and later ones join it without putting it off: changes
      // at 0, 40 and 90 ms give one publication at about 100 ms. `unref` keeps the timer from
      // holding the process open.
      this.gathering ??= setTimeout(() => this.publishEverywhere(), GATHERING_MS).unref();
    });
  }

  /** Guests have no music, or one of them would command another's. */
  welcome(socket: HubSocket): void {
    const account = accountOf(socket);
    if (account !== undefined) this.admit(socket, musicRoom(account));
  }

  /**
   * The room is kept on the socket as well because commands and registration read it from there,
   * never from the payload.
   */
  admit(socket: HubSocket, roomName: string): void {
    socket.data.musicRoom = roomName;
    socket.join(roomName);
  }

  registerMusicDevice(socket: HubSocket, payload: Heard<'music:device-register'>): void {
    const roomName = socket.data.musicRoom;
    const { deviceId: id, name, platform } = recordOf(payload);
    const deviceId = asText(id).slice(0, 120);
    if (!roomName || !deviceId) return;
    for (const [socketId, device] of this.musicDevices) {
      // A page that reconnects has a new socket but the same device id, so its old entry goes and
      // the room doesn't list it twice. A socket that registers again under another id loses its
      // former entry too.
      const isReplaced = device.roomName === roomName && device.deviceId === deviceId;
      if (isReplaced || socketId === socket.id) this.musicDevices.delete(socketId);
    }
    this.musicDevices.set(socket.id, {
      deviceId,
      socketId: socket.id,
      roomName,
      name: asText(name).slice(0, 80) || 'Torva Music Player',
      platform: asText(platform).slice(0, 40),
      networkEligible: isOnThisComputer(socket),
    });
    this.publishMusicDevices(roomName);
    this.musicNetwork?.announce();
  }

  handleDisconnect(socket: HubSocket): void {
    const device = this.musicDevices.get(socket.id);
    // A socket whose entry was already replaced finds nothing here, so its late disconnect leaves
    // its successor alone.
    if (!device) return;
    this.musicDevices.delete(socket.id);
    this.publishMusicDevices(device.roomName);
    this.musicNetwork?.announce();
  }

  publishMusicDevices(roomName: string | undefined): void {
    if (!roomName) return;
    const own = [...this.musicDevices.values()]
      .filter((device) => device.roomName === roomName)
      .map(({ deviceId, name, platform }) => ({ deviceId, name, platform }));
    // Own players come first, without their socket ids, followed by those that the network knows
    // for this room.
    this.io.to(roomName).emit('music:devices', [...own, ...(this.musicNetwork?.devices(roomName) ?? [])]);
  }

  routeMusicCommand(socket: HubSocket, payload: Heard<'music:device-command'>): void {
    const roomName = socket.data.musicRoom;
    if (!isRecord(payload) || !roomName) return;
    const { action, value } = payload;
    const targetId = asText(payload.targetId);
    // Ids with this prefix belong to the network's players. A failure there is told to the sender
    // alone, not to the room.
    if (this.musicNetwork && targetId.startsWith('lan:')) {
      const fail = (error: unknown) => socket.emit('music:network-error', { error: messageOf(error) });
      this.musicNetwork.command(roomName, targetId, payload).catch(fail);
      return;
    }
    // The room must match too, or a page could command a player of another account by its device
    // id.
    const player = this.findDevice((device) => device.roomName === roomName && device.deviceId === targetId);
    if (player && isMusicAction(action)) {
      const command = { action, value, controllerId: asText(payload.controllerId) };
      // With an unknown target or action nothing is sent to a player; the room gets a fresh list
      // instead, which corrects a page that still shows a player that has left.
      this.io.to(player.socketId).emit('music:remote-command', command);
    } else this.publishMusicDevices(roomName);
  }

  publishMusicDeviceState(socket: HubSocket, payload: Heard<'music:device-state'>): void {
    const device = this.musicDevices.get(socket.id);
    if (!device || !isRecord(payload)) return;
    const { deviceId, name, roomName, networkEligible } = device;
    // The id and name come last so that the registered ones win over whatever the payload carries.
    this.io.to(roomName).emit('music:remote-state', { ...payload, deviceId, name });
    if (networkEligible) this.musicNetwork?.publishState(roomName, payload);
  }

  private findDevice(isMeant: (device: MusicDevice) => boolean): MusicDevice | undefined {
    return [...this.musicDevices.values()].find(isMeant);
  }

  private publishEverywhere(): void {
    // Cleared first, or `??=` would never start another timer after this one.
    this.gathering = undefined;
    const rooms = [...this.musicDevices.values()].map(({ roomName }) => roomName);
    // A room with three players is published once. Rooms without a registered player are passed
    // over.
    for (const roomName of new Set(rooms)) this.publishMusicDevices(roomName);
  }

  /** A player that goes before its operator answers is no answer. */
  private askOperator({ socketId }: MusicDevice, asker: MusicPairingRequest): Promise<Decision> {
    const player = this.io.of('/').sockets.get(socketId);
    return new Promise((decide) => {
      // `undefined` stands for no answer, as opposed to `false` for a refusal.
      const leave = () => decide(undefined);
      if (!player?.connected) return leave();
      // Without this the promise would stay open forever when the player leaves, since its
      // callback is then never called.
      player.once('disconnect', leave);
      player.emit('music:pair-request', asker, (decision: unknown) => {
        player.off('disconnect', leave);
        // Only exactly `true` accepts; a missing or malformed answer counts as a refusal.
        decide(recordOf(decision).accept === true);
      });
    });
  }
}
