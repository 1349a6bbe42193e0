import type { Express } from 'express';
import type { Server } from 'socket.io';
import type { UserRecord } from '../../repositories/UserRepository.ts';
import { GUEST, loggedRoom, teamRoom, userRoom, VISITORS } from '../../socket/rooms.ts';
import { isRecord, numericReading } from '../../utils/looseValues.ts';
import type { TeamService } from '../TeamService.ts';

export type GraphicUpdateCommand = Record<string, unknown>;
export type Sender = Pick<UserRecord, 'id' | 'email'>;

const RESERVED_KEYS = new Set([
  'renderTarget',
  'duration',
  'broadcast',
  'teamBroadcastToken',
  'broadcastToken',
  'teamToken',
]);
const BROADCAST_TOKEN = /^[A-Za-z0-9_-]{8,128}$/;

/** A team's broadcast token as a caller sent it, or undefined when it can't be one. */
export function broadcastTokenOf(value: unknown): string | undefined {
  const token = typeof value === 'string' ? value.trim() : '';
  return BROADCAST_TOKEN.test(token) ? token : undefined;
}

export function commandOf(body: Record<string, unknown>): GraphicUpdateCommand {
  return Object.fromEntries(Object.entries(body).filter(([key]) => !RESERVED_KEYS.has(key)));
}

/** Carries a controller's decisions to every render page that should play them, each exactly once. */
export class GraphicsRelay {
  constructor(
    private readonly app: Express,
    private readonly io: Server,
    private readonly teams: TeamService,
  ) {}

  /** Clips also play from the desktop's own engine, which listens on the application and obeys its operator alone. */
  raiseVideoCommand(body: Record<string, unknown>): void {
    this.app.emit('torva:ndi-video-command', {
      renderTarget: body.renderTarget || 'both',
      itemId: body.itemId,
      command: body.ndiVideo,
    });
  }

  /** One emission to the union of the rooms: a page that got an out command twice could stop a graphic played anew. */
  send(command: GraphicUpdateCommand, body: Record<string, unknown>, sender: Sender | undefined): void {
    const rooms = this.roomsOf(body, sender);
    console.log(`[UpdateAPI] Final target rooms: ${rooms.map(loggedRoom).join(', ')}`);
    const event = eventOf(body.renderTarget || 'both');
    if (!event) return;
    const pages = this.io.to(rooms);
    (namesUploadedTemplate(command) ? pages.except(VISITORS) : pages).emit(event, command);
  }

  private roomsOf(body: Record<string, unknown>, sender: Sender | undefined): string[] {
    if (!sender) return [GUEST];
    const rooms = [userRoom(sender.id)];
    if (sender.email) rooms.push(userRoom(sender.email));
    const team = body.broadcast ? this.teamRoomOf(body, sender) : undefined;
    return team ? [...rooms, team] : rooms;
  }

  private teamRoomOf(body: Record<string, unknown>, sender: Sender): string | undefined {
    try {
      const token = this.teams.broadcastingTeam(sender.id, requestedToken(body))?.broadcast_token;
      if (!token) {
        console.log('[UpdateAPI] Broadcast requested but no active team/token found');
        return undefined;
      }
      const room = teamRoom(token);
      console.log(`[UpdateAPI] Broadcast ENABLED - also sending to team room: ${loggedRoom(room)}`);
      return room;
    } catch (error) {
      console.error('[UpdateAPI] Error getting team for broadcast:', error);
      return undefined;
    }
  }
}

/**
 * Many templates write their fields as HTML. Whoever could play a visitor's own ones to him would run scripts with his
 * session. The letters alone are compared, so no spelling of the address gets around it.
 */
function namesUploadedTemplate({ template, templateDescriptor }: GraphicUpdateCommand): boolean {
  const manifest = isRecord(templateDescriptor) ? templateDescriptor.manifestUrl : undefined;
  return /usertemplates/i.test(JSON.stringify([template, manifest]).replace(/\\.|[^a-z]/gi, ''));
}

function requestedToken(body: Record<string, unknown>): string | undefined {
  const sent = [body.teamBroadcastToken, body.broadcastToken, body.teamToken];
  return broadcastTokenOf(sent.find((token) => typeof token === 'string' && token.trim() !== ''));
}

function eventOf(renderTarget: unknown): string | undefined {
  if (renderTarget === 'both') return 'update';
  const output = numericReading(renderTarget);
  return output === 1 || output === 2 ? `update:render${output}` : undefined;
}
