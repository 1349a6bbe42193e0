/*
 * Sends, lists and deletes chat messages between two accounts or within a team. A handler checks
 * its input, lets the message service store or delete, and then has the hub tell the open pages,
 * so a failure in the service is never announced. Team handlers first ask isMember and answer 403
 * to strangers. Bad input is answered directly through answerError and an early return, not by
 * throwing.
 */
import type { RequestHandler, Response } from 'express';
import { parseStoredTime } from '../../shared/storedTime.ts';
import type { MessageService } from '../services/MessageService.ts';
import type { TeamService } from '../services/TeamService.ts';
import type { SocketHandler } from '../socket/SocketHandler.ts';
import { asText, leadingInteger } from '../utils/looseValues.ts';
import { answerError } from './answers.ts';

/**
 * Chat between two accounts and in a team. Every change goes to the pages of the accounts concerned at once; an
 * account is only ever named by its number, so no text can pick another room.
 */
export class ChatController {
  constructor(
    private readonly messages: MessageService,
    private readonly teams: TeamService,
    private readonly hub: SocketHandler,
  ) {}

  readonly sendMessage: RequestHandler = (request, response) => {
    // A request without a body leaves these fields undefined instead of throwing here.
    const { receiverId, text, type, metadata } = request.body ?? {};
    const words = asText(text).trim();
    const sender = request.user!;
    const receiver = leadingInteger(receiverId);
    if (!receiver) return answerError(response, 400, 'Receiver ID is required');
    if (!words) return answerError(response, 400, 'Message text is required');
    // An empty or missing type is passed as undefined, so the service sees one form of "no type
    // given".
    const args = [words, sender.email, type || undefined, metadata] as const;
    const message = this.messages.sendMessage(sender.id, receiver, ...args);
    // The sender is told as well as the receiver, so the message also shows on his other open
    // pages.
    this.hub.emitToUser('message:new', message, sender.id);
    this.hub.emitToUser('message:new', message, receiver);
    response.json({ status: 'ok', message });
  };

  readonly getHistory: RequestHandler = (request, response) => {
    const friend = leadingInteger(request.params.friendId);
    response.json({ status: 'ok', messages: this.messages.getHistory(request.user!.id, friend) });
  };

  readonly deleteMessage: RequestHandler = (request, response) => {
    const { friendId, timestamp } = request.body ?? {};
    const caller = request.user!.id;
    const friend = leadingInteger(friendId);
    // It is passed on to open pages, so it has to be a time.
    if (!friend || !parseStoredTime(asText(timestamp))) {
      return answerError(response, 400, 'FriendId and Timestamp are required');
    }
    this.messages.deleteMessage(caller, friend, timestamp);
    // Each side hears of the chat under the other's number: if 4 deletes a message to 9, the pages
    // of 9 get friendId 4 and those of 4 get friendId 9.
    this.hub.emitToUser('message:delete', { timestamp, friendId: caller }, friend);
    this.hub.emitToUser('message:delete', { timestamp, friendId }, caller);
    response.json({ status: 'ok' });
  };

  /** A friend wins over a team when both are named. */
  readonly clear: RequestHandler = (request, response) => {
    const { friendId, teamId } = request.body ?? {};
    const caller = request.user!.id;
    const friend = leadingInteger(friendId);
    const team = leadingInteger(teamId);
    // The branches that clear nothing return early, so the "ok" at the end is reached only after a
    // history was cleared. As with a deleted message, each side is told the other's number.
    if (friend) {
      this.messages.clearHistory(caller, friend);
      this.hub.emitToUser('message:clear', { friendId: caller }, friend);
      this.hub.emitToUser('message:clear', { friendId }, caller);
    } else if (!team) return answerError(response, 400, 'Either friendId or teamId is required');
    else if (this.isMember(caller, team)) this.clearTeam(team, caller);
    else return refuseStranger(response);
    response.json({ status: 'ok' });
  };

  /**
   * Takes membership as already checked. The history goes for the whole team and not just for the
   * caller, so each listed member's pages are told to empty the chat.
   */
  private clearTeam(teamId: number, caller: number): void {
    this.messages.clearTeamHistory(teamId);
    for (const { user_id } of this.teams.getTeamMembers(teamId, caller)) {
      this.hub.emitToUser('message:team:cleared', { teamId }, user_id);
    }
  }

  readonly sendTeamMessage: RequestHandler = (request, response) => {
    const { teamId, text, type, metadata } = request.body ?? {};
    const words = asText(text).trim();
    const sender = request.user!;
    const team = leadingInteger(teamId);
    if (!words) return answerError(response, 400, 'Message text is required');
    if (!team) return answerError(response, 400, 'Team ID is required');
    // Asked before storing, so a stranger's text is neither kept nor sent to anyone.
    if (!this.isMember(sender.id, team)) return refuseStranger(response);
    const args = [words, sender.email, type || undefined, metadata] as const;
    const message = this.messages.sendTeamMessage(sender.id, team, ...args);
    this.hub.emitToUser('message:team', message, sender.id);
    // The sender was served above and is filtered out here, so he gets the message once whether or
    // not the list contains him.
    const others = this.teams.getTeamMembers(team, sender.id).filter(({ user_id }) => user_id !== sender.id);
    // The one added is the sender: in a team of three, others holds 2 and the log says 3.
    console.log(`[TeamChat] Broadcasting message from user ${sender.id} to ${others.length + 1} team members`);
    for (const { user_id } of others) this.hub.emitToUser('message:team', message, user_id);
    response.json({ status: 'ok', message });
  };

  readonly getTeamHistory: RequestHandler = (request, response) => {
    const team = leadingInteger(request.query.teamId);
    if (!team) return answerError(response, 400, 'Team ID is required');
    if (!this.isMember(request.user!.id, team)) return refuseStranger(response);
    response.json({ status: 'ok', messages: this.messages.getTeamHistory(team) });
  };

  /**
   * Searches the caller's own teams, so a team that doesn't exist is simply not found and gets the
   * same 403 as a foreign one. The comparison is strict, so teamId must already be a number.
   */
  private isMember(userId: number, teamId: number): boolean {
    return this.teams.getUserTeams(userId).some(({ id }) => id === teamId);
  }
}

function refuseStranger(response: Response): void {
  answerError(response, 403, 'You are not a member of this team');
}
