import type { Express } from 'express';
import type { GraphicCommand, RenderTarget } from '../../../shared/protocol.ts';
import type { HubServer } from '../../socket/hubState.ts';
import { GUEST, loggedRoom, teamRoom, userRoom, VISITORS } from '../../socket/rooms.ts';
import { numericReading } from '../../utils/looseValues.ts';
import type { TeamService } from '../TeamService.ts';
import { namesUploadedTemplate } from './uploadedTemplates.ts';

export interface Sender {
  id: number;
}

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

/** The pages get it as it was sent. */
export function commandOf(body: Record<string, unknown>): GraphicCommand {
  return Object.fromEntries(Object.entries(body).filter(([key]) => !RESERVED_KEYS.has(key))) as GraphicCommand;
}

/** Carries a controller's decisions to every render page that should play them, each exactly once. */
export class GraphicsRelay {
  constructor(
    private readonly app: Express,
    private readonly io: HubServer,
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

  /**
   * One emission to the union of the rooms: a page that got an out command twice could stop a graphic played anew. Gives
   * back the rooms whose show it belongs to: the account's, and the team's that it was broadcast to.
   */
  send(command: GraphicCommand, body: Record<string, unknown>, sender: Sender | undefined): string[] {
    // What somebody tells his team whose session has ended is for no guest's ears.
    if (!sender && body.broadcast && requestedToken(body)) return [];
    const programmes = sender ? this.programmesOf(body, sender) : [];
    const rooms = sender ? programmes : [GUEST];
    const target = targetOf(body.renderTarget);
    console.log(`[UpdateAPI] Final target rooms: ${rooms.map(loggedRoom).join(', ')}`);
    if (target) this.sendTo(rooms, command, target);
    return programmes;
  }

  sendTo(rooms: string[], command: GraphicCommand, target: RenderTarget): void {
    const pages = this.io.to(rooms);
    const event = target === 'both' ? 'update' : (`update:render${target}` as const);
    (namesUploadedTemplate(command) ? pages.except(VISITORS) : pages).emit(event, command);
  }

  private programmesOf(body: Record<string, unknown>, sender: Sender): string[] {
    const team = body.broadcast ? this.teamRoomOf(body, sender) : undefined;
    return team ? [userRoom(sender.id), team] : [userRoom(sender.id)];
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

/** The team that a caller names. */
export function requestedToken(body: Record<string, unknown>): string | undefined {
  const sent = [body.teamBroadcastToken, body.broadcastToken, body.teamToken];
  return broadcastTokenOf(sent.find((token) => typeof token === 'string' && token.trim() !== ''));
}

/** The outputs that a caller names: both when he names none; nothing where there are none of that name. */
export function targetOf(named: unknown): RenderTarget | undefined {
  if (!named || named === 'both') return 'both';
  const output = numericReading(named);
  return output === 1 || output === 2 ? output : undefined;
}
