/*
 * Loads, clears and sends a team's chat messages through the server and turns its message form
 * into the entries that the widget shows. Failures are logged here and come back as plain values,
 * so callers check the result and need no `catch`.
 */
import { answerOf, ask } from '../server.ts';

export interface ChatEntry {
  /** The sender's e-mail address. */
  sender: string;
  content: string;
}

interface TeamChatMessage {
  sender_email: string;
  text: string;
}

const toEntry = ({ sender_email, text }: TeamChatMessage): ChatEntry => ({ sender: sender_email, content: text });

/**
 * A failure and an answer without a list both give an empty array, so the caller can't tell them
 * from a chat without messages.
 */
export async function loadTeamHistory(teamId: number): Promise<ChatEntry[]> {
  try {
    const answer = await answerOf<{ messages: TeamChatMessage[] }>(`/api/message/team?teamId=${teamId}`);
    if (Array.isArray(answer.messages)) return answer.messages.map(toEntry);
    console.error('Unexpected data structure:', answer);
  } catch (error) {
    console.error('Error fetching messages:', error);
  }
  return [];
}

/** For everybody in the team. Tells whether it is done. */
export async function clearTeamHistory(teamId: number): Promise<boolean> {
  try {
    const { isDone, answer } = await ask('/api/message/clear', { body: { teamId } });
    if (!isDone) console.error('Failed to clear the chat:', answer.error);
    return isDone;
  } catch (error) {
    console.error('Error clearing the chat:', error);
    return false;
  }
}

/** The message as the team gets it; undefined when it didn't get there. */
export async function sendChatMessage(teamId: number, text: string): Promise<ChatEntry | undefined> {
  try {
    const { isDone, answer } = await ask<{ message: TeamChatMessage }>('/api/message/team', { body: { text, teamId } });
    // The entry is made from the server's answer, not from the typed text. Any other way out of
    // this function returns undefined.
    if (isDone) return toEntry(answer.message!);
    console.error('Failed to send message');
  } catch (error) {
    console.error('Error sending message:', error);
  }
}
