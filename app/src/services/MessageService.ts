import { config } from '../config/index.ts';
import type { UserRepository } from '../repositories/UserRepository.ts';
import { refusal } from '../utils/errors.ts';

interface Message {
  sender_id: number;
  sender_email: string;
  text: string;
  /** ISO time; also names the message when it is deleted. */
  timestamp: string;
  type: string;
  metadata: unknown;
}

export interface ChatMessage extends Message {
  receiver_id: number;
}

export interface TeamChatMessage extends Message {
  team_id: number;
  sender_name: string;
}

/** Histories live in memory. Files don't travel in messages: a shared template is fetched by its id. */
const MOST_CHARACTERS = 100_000;

/** Two people share one history, whoever asks. */
const pairOf = (one: number, other: number) => `${Math.min(one, other)}:${Math.max(one, other)}`;

/** Chat histories, oldest message first. They live in memory and end with the server. */
export class MessageService {
  private readonly personal = new Map<string, ChatMessage[]>();
  private readonly teams = new Map<number, TeamChatMessage[]>();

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
    return append(this.personal, pairOf(senderId, receiverId), {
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
    return append(this.teams, teamId, {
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
    return this.personal.get(pairOf(user1, user2)) ?? [];
  }

  getTeamHistory(teamId: number): TeamChatMessage[] {
    return this.teams.get(teamId) ?? [];
  }

  deleteMessage(user1: number, user2: number, timestamp: string): void {
    const pair = pairOf(user1, user2);
    const history = this.personal.get(pair);
    if (!history) return;
    this.personal.set(
      pair,
      history.filter((message) => message.timestamp !== timestamp),
    );
  }

  clearHistory(user1: number, user2: number): void {
    this.personal.delete(pairOf(user1, user2));
  }

  clearTeamHistory(teamId: number): void {
    this.teams.delete(teamId);
  }
}

function append<Key, Sent>(histories: Map<Key, Sent[]>, key: Key, message: Sent): Sent {
  if (JSON.stringify(message).length > MOST_CHARACTERS) throw refusal('The message is too long', 413);
  const history = [...(histories.get(key) ?? []), message];
  histories.set(key, history.slice(-config.messages.maxHistory));
  return message;
}
