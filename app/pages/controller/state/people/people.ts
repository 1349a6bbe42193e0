import type { HostedRequest } from '../../../../shared/desktop.ts';
import { get } from '../../../shared/api.ts';
import { hosted } from '../../../shared/hosted.ts';
import type { Template } from '../../model/templates.ts';

/** Somebody, or a team, that one can write to. */
export interface Partner {
  kind: 'friend' | 'team';
  id: number;
  name: string;
}

export interface Friend {
  /** Of the request or friendship. */
  id: number;
  friend_id: number;
  email: string;
  name: string | null;
}

/** To a team that others are in. */
export interface Invitation {
  id: number;
  token: string;
  team_name: string;
  invited_by_name: string;
  invited_by_email: string;
}

export interface Message {
  sender_id: number;
  sender_email: string;
  sender_name?: string;
  text: string;
  timestamp: string;
  type: string;
  metadata: { shareId?: string } | null;
}

async function ask<T>(method: HostedRequest['method'], path: string, body?: unknown): Promise<T> {
  const answer = await hosted.chatRequest({ method, path, body });
  if (!answer.success) throw new Error(answer.error);
  return answer.data as T;
}

interface People {
  friends: Friend[];
  requests: Friend[];
  teams: Partner[];
  /** Null when only a new sign-in would tell them. */
  invitations: Invitation[] | null;
}

export async function readPeople(): Promise<People> {
  // One after the other: a browser has six connections to its server, and the show needs some.
  const { friends } = await ask<{ friends: Friend[] }>('GET', '/api/friends');
  const { requests } = await ask<{ requests: Friend[] }>('GET', '/api/friends/pending');
  const { teams } = await ask<{ teams: { id: number; name: string }[] }>('GET', '/api/teams');
  // Only a session gets these. A desktop whose own has run out writes to its friends all the same.
  const invited = ask<{ invitations: Invitation[] }>('GET', '/api/teams/invitations');
  const { invitations } = await invited.catch(() => ({ invitations: null }));
  return { friends, requests, teams: teams.map(({ id, name }) => ({ kind: 'team', id, name })), invitations };
}

export const befriend = (email: string) => ask('POST', '/api/friends/request', { email });
export const accept = ({ id }: Friend) => ask('POST', '/api/friends/accept', { requestId: id });
export const decline = ({ id }: Friend) => ask('POST', '/api/friends/decline', { requestId: id });
export const unfriend = ({ friend_id }: Friend) => ask('DELETE', `/api/friends/${friend_id}`);

export const join = ({ token }: Invitation) => ask('POST', '/api/teams/invitations/accept', { token });
export const stayOut = ({ id }: Invitation) => ask('DELETE', `/api/teams/invitations/${id}`);

export async function readMessages({ kind, id }: Partner): Promise<Message[]> {
  const path = kind === 'team' ? `/api/message/team?teamId=${id}` : `/api/message/history/${id}`;
  return (await ask<{ messages: Message[] }>('GET', path)).messages;
}

export function write(to: Partner, text: string, about: Partial<Message> = {}): Promise<unknown> {
  if (to.kind === 'team') return ask('POST', '/api/message/team', { teamId: to.id, text, ...about });
  return ask('POST', '/api/message/send', { receiverId: to.id, text, ...about });
}

/** For everybody who reads it. */
export const clearMessages = ({ kind, id }: Partner) =>
  ask('POST', '/api/message/clear', kind === 'team' ? { teamId: id } : { friendId: id });

/** A template goes apart from the message, which only says where it is. */
export async function sendTemplate(to: Partner, { filename, name }: Template): Promise<void> {
  const { packageBase64 } = await get<{ packageBase64: string }>(
    `/api/templates/export-package?name=${encodeURIComponent(filename)}`,
  );
  const receiver = to.kind === 'team' ? { teamId: to.id } : { receiverId: to.id };
  const share = { packageBase64, name, ...receiver };
  const { shareId } = await ask<{ shareId: string }>('POST', '/api/templates/share-package', share);
  await write(to, name, { type: 'template', metadata: { shareId } });
}

/** The package that somebody sent. */
export async function readTemplate(shareId: string): Promise<File> {
  const shared = await ask<{ name: string; packageBase64: string }>('GET', `/api/templates/share-package/${shareId}`);
  const bytes = Uint8Array.from(atob(shared.packageBase64), (letter) => letter.charCodeAt(0));
  return new File([bytes], `${shared.name}.zip`);
}
