import type { PictureNews, StationColours } from '../../shared/hubEvents.ts';
import { isDesktopRuntime } from '../config/index.ts';
import { asText, isRecord } from '../utils/looseValues.ts';
import type { Heard, HubServer, HubSocket } from './hubState.ts';
import { GUEST } from './rooms.ts';

const hasItem = <News extends { itemId?: unknown }>(payload: News | null | undefined): payload is News =>
  isRecord(payload) && payload.itemId !== undefined && payload.itemId !== null;

/** Passes on what controllers tell the render pages, and what render pages report back, as they sent it. */
export class ControllerRelays {
  constructor(private readonly io: HubServer) {}

  handleColorsChange(sender: HubSocket, payload: Heard<'colors:change'>): void {
    log('colors:change', sender);
    this.io.to(ownRooms(sender)).emit('colors:change', payload as StationColours);
  }

  handleRenderReload(sender: HubSocket, payload: unknown): void {
    log('render:reload', sender);
    this.io.to(ownRooms(sender)).emit('render:reload', payload ?? {});
  }

  /** Measured by a render page; the account's controller needs it as much as the other pages. */
  handleTemplateSize(sender: HubSocket, payload: Heard<'template:size'>): void {
    if (!hasItem(payload)) return;
    log(`template:size of ${asText(payload.itemId).slice(0, 80)}`, sender);
    this.io.to(ownRooms(sender)).emit('template:size', payload as PictureNews);
  }

  handleRenderAutoStop(sender: HubSocket, payload: Heard<'item:auto-stop'>): void {
    if (!sender.data.isRenderClient || !hasItem(payload)) return;
    const stopped = { itemId: asText(payload.itemId), reason: 'render-auto-stop' };
    this.io.to(sender.data.roomName).emit('item:auto-stop', stopped);
  }
}

/** On a desktop its guests are the studio's own pages; on the hosted service anybody is one, and hears nobody else. */
const ownRooms = ({ data: { roomName } }: HubSocket) => (isDesktopRuntime() ? [roomName, GUEST] : [roomName]);

function log(event: string, sender: HubSocket): void {
  console.log(`[Socket] ${event} received from user ${sender.data.userId}`);
}
