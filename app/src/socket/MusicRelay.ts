import type { Server } from 'socket.io';
import { ACTIONS, type MusicAction } from '../../shared/musicDevices.ts';
import { asText, isRecord, recordOf } from '../utils/looseValues.ts';
import { accountOf, type HubSocket } from './hubState.ts';
import { musicRoom } from './rooms.ts';

/** A music player's page. */
export interface MusicDevice {
  deviceId: string;
  socketId: string;
  roomName: string;
  name: string;
  platform: string;
  /** It plays on this computer, so other desktops may be paired with it. */
  networkEligible: boolean;
}

const LOOPBACK = ['127.0.0.1', '::1', '::ffff:127.0.0.1'];

export const isMusicAction = (action: unknown): action is MusicAction => ACTIONS.includes(action as MusicAction);

/** Brings the pages of an account together with its music players. */
export class MusicRelay {
  /** By the id of their socket. */
  readonly musicDevices = new Map<string, MusicDevice>();

  constructor(private readonly io: Server) {}

  /** Guests have no music, or one of them would command another's. */
  welcome(socket: HubSocket): void {
    const account = accountOf(socket);
    if (account === undefined) return;
    socket.data.musicRoom = musicRoom(account);
    socket.join(socket.data.musicRoom);
  }

  registerMusicDevice(socket: HubSocket, payload: unknown): void {
    const roomName = socket.data.musicRoom;
    const { deviceId: id, name, platform } = recordOf(payload);
    const deviceId = asText(id).slice(0, 120);
    if (!roomName || !deviceId) return;
    for (const [socketId, device] of this.musicDevices) {
      const isReplaced = device.roomName === roomName && device.deviceId === deviceId;
      if (isReplaced || socketId === socket.id) this.musicDevices.delete(socketId);
    }
    this.musicDevices.set(socket.id, {
      ...{ deviceId, socketId: socket.id, roomName },
      name: asText(name).slice(0, 80) || 'Torva Music Player',
      platform: asText(platform).slice(0, 40),
      networkEligible: LOOPBACK.includes(socket.handshake.address),
    });
    this.publishMusicDevices(roomName);
  }

  handleDisconnect(socket: HubSocket): void {
    const device = this.musicDevices.get(socket.id);
    if (!device) return;
    this.musicDevices.delete(socket.id);
    this.publishMusicDevices(device.roomName);
  }

  publishMusicDevices(roomName: string | undefined): void {
    if (!roomName) return;
    const devices = [...this.musicDevices.values()].filter((device) => device.roomName === roomName);
    this.io.to(roomName).emit(
      'music:devices',
      devices.map(({ deviceId, name, platform }) => ({ deviceId, name, platform })),
    );
  }

  routeMusicCommand(socket: HubSocket, payload: unknown): void {
    const roomName = socket.data.musicRoom;
    if (!isRecord(payload) || !roomName) return;
    const { targetId, action, value, controllerId } = payload;
    const isMeant = (device: MusicDevice) => device.roomName === roomName && device.deviceId === asText(targetId);
    const player = [...this.musicDevices.values()].find(isMeant);
    if (player && isMusicAction(action)) {
      const command = { action, value, controllerId: asText(controllerId) };
      this.io.to(player.socketId).emit('music:remote-command', command);
    } else this.publishMusicDevices(roomName);
  }

  publishMusicDeviceState(socket: HubSocket, payload: unknown): void {
    const device = this.musicDevices.get(socket.id);
    if (!device || !isRecord(payload)) return;
    const { deviceId, name, roomName } = device;
    this.io.to(roomName).emit('music:remote-state', { ...payload, deviceId, name });
  }
}
