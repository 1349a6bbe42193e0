import type { Server } from 'socket.io';
import { isDesktopRuntime } from '../config/index.ts';
import { asText, isRecord } from '../utils/looseValues.ts';
import { accountOf, type HubSocket, isGuest } from './hubState.ts';
import { GUEST, userRoom } from './rooms.ts';

const hasItem = (payload: unknown): payload is { itemId: unknown } =>
  isRecord(payload) && payload.itemId !== undefined && payload.itemId !== null;

/** Passes on what controllers tell the render pages, and what render pages report back. */
export class ControllerRelays {
  constructor(private readonly io: Server) {}

  handleColorsChange(sender: HubSocket, payload: unknown): void {
    log('colors:change', sender);
    this.io.to(ownRooms(sender)).emit('colors:change', payload);
  }

  handleRenderReload(sender: HubSocket, payload: unknown): void {
    log('render:reload', sender);
    this.io.to(ownRooms(sender)).emit('render:reload', payload ?? {});
  }

  /** Measured by a render page; the account's controller needs it as much as the other pages. */
  handleTemplateSize(sender: HubSocket, payload: unknown): void {
    if (!hasItem(payload)) return;
    log(`template:size of ${asText(payload.itemId).slice(0, 80)}`, sender);
    const account = accountOf(sender);
    const rooms = account === undefined ? ownRooms(sender) : [...ownRooms(sender), userRoom(account)];
    this.io.to(rooms).emit('template:size', payload);
  }

  handleRenderAutoStop(sender: HubSocket, payload: unknown): void {
    if (!sender.data.isRenderClient || !hasItem(payload)) return;
    const account = accountOf(sender);
    const room = account === undefined ? sender.data.roomName : userRoom(account);
    this.io.to(room).emit('item:auto-stop', { itemId: asText(payload.itemId), reason: 'render-auto-stop' });
  }
}

/** On a desktop its guests are the studio's own pages; on the hosted service anybody is one, and hears nobody else. */
function ownRooms(sender: HubSocket): string[] {
  if (isGuest(sender)) return [GUEST];
  return isDesktopRuntime() ? [sender.data.roomName, GUEST] : [sender.data.roomName];
}

function log(event: string, sender: HubSocket): void {
  console.log(`[Socket] ${event} received from user ${sender.data.userId}`);
}
