/*
 * Keeps the invitations that this account has received in step with the server and sends its
 * answers to them. One loader fetches the list, stores it in a module variable and draws the rows;
 * the socket's events, a failed acceptance and a given answer all lead through it again. Accepting
 * and declining look an invitation up by id in that stored list, so the rows must have been loaded
 * first.
 */
import { get, post, remove } from '../../../../pages/shared/api.ts';
import { fillList } from '../fillList.ts';
import { localDate } from '../localTimes.ts';
import { part } from '../page.ts';
import { attempt } from './attempt.ts';
import { linkedInvitation } from './invitationLink.ts';
import { loadTeams, switchTeam } from './teamList.ts';
import type { ReceivedInvitation, Team } from './types.ts';
import { roleName } from './words.ts';

let received: ReceivedInvitation[] = [];

/** Those that are there, and from now on each that comes. */
export async function watchInvitations(): Promise<void> {
  if (!(await loadReceivedInvitations())) return; // a website without teams has no events either
  // Imported on demand: where the first reading fails, this function never fetches the socket
  // code.
  const { openSocket } = await import('../../../../pages/shared/socket.ts');
  // what came before the page was heard of, or while the server was away, is no event any more
  const channel = openSocket().on('connect', loadReceivedInvitations);
  channel.on('team:invitation', loadReceivedInvitations);
}

/** Shows which teams invite this account; false when nobody knows. */
export async function loadReceivedInvitations(): Promise<boolean> {
  const linked = linkedInvitation.get();
  const path = `/api/teams/invitations?token=${encodeURIComponent(linked)}`;
  try {
    received = (await get<{ invitations: ReceivedInvitation[] }>(path)).invitations;
  } catch (error) {
    console.error('The received invitations could not be loaded:', error);
    return false;
  }
  // A link's token that is missing from the fresh list can't be answered here. It is forgotten at
  // once, so the next reading has an empty token and raises no second complaint.
  const isUseless = linked !== '' && !received.some(({ token }) => token === linked);
  if (isUseless) linkedInvitation.forget();
  // The assignment happens only while the note is hidden. Once shown, it stays shown, whatever
  // later readings find.
  part('uselessInvitation').hidden &&= !isUseless; // later readings know nothing of the link
  fillList('receivedInvitations', 'receivedInvitation', received.map(rowOf));
  return true;
}

const rowOf = (invitation: ReceivedInvitation) => ({
  id: invitation.id,
  texts: {
    name: invitation.team_name,
    inviter: invitation.invited_by_name || invitation.invited_by_email,
    role: roleName(invitation.role),
    expiry: localDate(invitation.expires_at),
  },
});

const findReceived = (invitationId: number) => received.find(({ id }) => id === invitationId)!;

export async function acceptInvitation(invitationId: number): Promise<void> {
  // Taken before any waiting, because a socket event may replace the stored list meanwhile.
  const { token, team_name } = findReceived(invitationId);
  const joined = await attempt('accept invitation', () =>
    post<{ team: Team }>('/api/teams/invitations/accept', { token }),
  );
  // The refusal has been reported by then; the reload shows what the server still offers.
  if (!joined) {
    await loadReceivedInvitations();
    return;
  }
  await Promise.all([showAnswered(token), loadTeams()]);
  if (confirm(`You have joined ${team_name}! Switch to this team now?`)) await switchTeam(joined.team.id);
}

export async function declineInvitation(invitationId: number): Promise<void> {
  const { token, team_name } = findReceived(invitationId);
  if (!confirm(`Decline the invitation to ${team_name}?`)) return;
  const path = `/api/teams/invitations/${invitationId}`;
  if (await attempt('decline invitation', () => remove(path))) await showAnswered(token);
}

async function showAnswered(token: string): Promise<void> {
  // Forgotten before the reload. Otherwise an answered invitation that has left the list would be
  // announced as a useless link.
  if (token === linkedInvitation.get()) linkedInvitation.forget();
  await loadReceivedInvitations();
}
