/*
 * Stores direct and team messages and hands back their histories. Both ways of sending end in
 * keep, which files the message in three places: the history of its conversation, the shelf of its
 * sender and the shelf of all. Deleting, clearing and making room go through forget, which takes a
 * message out of the same three. That keeps the sizes on the shelves in step with the histories,
 * so a change to a history has to go through these two.
 */
import type { ChatMessage, TeamChatMessage } from '../../shared/hubEvents.ts';
import { config } from '../config/index.ts';
import type { UserRepository } from '../repositories/UserRepository.ts';
import { refusal } from '../utils/errors.ts';
import { Shelf } from '../utils/kept/Shelf.ts';

type Sent = ChatMessage | TeamChatMessage;

/** Files don't travel in messages: a shared template is fetched by its id. */
const MOST_CHARACTERS = 100_000;
/** Histories live in memory, which is everybody's. */
const ROOM_OF_A_SENDER = 1_000_000;
const ROOM_OF_ALL = 100_000_000;
/** What a message takes beside its words. */
const OVERHEAD = 500;

/** Two people share one history, whoever asks. */
const pairOf = (one: number, other: number) => `${Math.min(one, other)}:${Math.max(one, other)}`;
/**
 * The word in front keeps team 7 apart from a pair such as 3:7, as both kinds of history share one
 * map.
 */
const teamOf = (teamId: number) => `team ${teamId}`;
const conversationOf = (message: Sent) =>
  'team_id' in message ? teamOf(message.team_id) : pairOf(message.sender_id, message.receiver_id);

/** Chat histories, oldest message first. They live in memory and end with the server. */
export class MessageService {
  private readonly histories = new Map<string, Sent[]>();
  private readonly all = new Shelf<Sent>(ROOM_OF_ALL);
  private readonly bySender = new Map<number, Shelf<Sent>>();

  constructor(private readonly users: UserRepository) {}

  sendMessage(
    senderId: number,
    receiverId: number,
    text: string,
    senderEmail: string,
    type = 'text',
    metadata: unknown = null,
  ): ChatMessage {
    const timestamp = new Date().toISOString();
    return this.keep({
      sender_id: senderId,
      receiver_id: receiverId,
      sender_email: senderEmail,
      text,
      timestamp,
      type,
      metadata,
    });
  }

  /** Whether the sender belongs to the team is the caller's question. */
  sendTeamMessage(
    senderId: number,
    teamId: number,
    text: string,
    senderEmail: string,
    type = 'text',
    metadata: unknown = null,
  ): TeamChatMessage {
    const sender = this.users.findById(senderId);
    if (!sender) throw new Error('User not found');
    const timestamp = new Date().toISOString();
    // A sender whose name is empty appears under his address.
    return this.keep({
      team_id: teamId,
      sender_id: senderId,
      sender_email: senderEmail,
      sender_name: sender.name || senderEmail,
      text,
      timestamp,
      type,
      metadata,
    });
  }

  getHistory(user1: number, user2: number): ChatMessage[] {
    return (this.histories.get(pairOf(user1, user2)) ?? []) as ChatMessage[];
  }

  getTeamHistory(teamId: number): TeamChatMessage[] {
    return (this.histories.get(teamOf(teamId)) ?? []) as TeamChatMessage[];
  }

  deleteMessage(user1: number, user2: number, timestamp: string): void {
    // Messages of one pair that were written in the same millisecond share a timestamp and go
    // together.
    const deleted = this.getHistory(user1, user2).filter((message) => message.timestamp === timestamp);
    for (const message of deleted) this.forget(message);
  }

  clearHistory(user1: number, user2: number): void {
    for (const message of [...this.getHistory(user1, user2)]) this.forget(message);
  }

  clearTeamHistory(teamId: number): void {
    for (const message of [...this.getTeamHistory(teamId)]) this.forget(message);
  }

  /** The oldest messages make room: of the conversation, of the sender, of everybody. */
  private keep<Message extends Sent>(message: Message): Message {
    // The message is measured as JSON, so long metadata counts like long text. The check comes
    // before the first change, so a refused message leaves nothing behind.
    const { length } = JSON.stringify(message);
    if (length > MOST_CHARACTERS) throw refusal('The message is too long', 413);
    const conversation = conversationOf(message);
    const history = this.histories.get(conversation) ?? [];
    const own = this.bySender.get(message.sender_id) ?? new Shelf(ROOM_OF_A_SENDER);
    this.histories.set(conversation, history);
    this.bySender.set(message.sender_id, own);
    history.push(message);
    for (const shelf of [own, this.all]) shelf.put(message, length + OVERHEAD);

    // A history grows by one message at a time, so dropping one brings it back to its limit.
    if (history.length > config.messages.maxHistory) this.forget(history[0]!);
    // The sender's own shelf comes first, so what he sends too much costs his messages before it
    // can push out anybody else's. The new message outlives this: with its overhead it takes
    // 100,500 at most, far less than either room.
    for (const shelf of [own, this.all]) {
      for (let oldest = shelf.surplus(); oldest; oldest = shelf.surplus()) this.forget(oldest);
    }
    return message;
  }

  private forget(message: Sent): void {
    const conversation = conversationOf(message);
    // Messages are compared by identity, so of two equal ones just the one meant goes. A history
    // that becomes empty leaves the map, and readers then get a new empty array.
    const rest = this.histories.get(conversation)?.filter((other) => other !== message) ?? [];
    if (rest.length > 0) this.histories.set(conversation, rest);
    else this.histories.delete(conversation);
    this.bySender.get(message.sender_id)?.remove(message);
    this.all.remove(message);
  }
}
