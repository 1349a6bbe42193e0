/*
 * Loads and shows the details of one team, and copies its links and token. The id of the open team
 * is the shared state: opening sets it, closing the dialog clears it, and an answer that arrives
 * for another id is dropped. Other modules read that id to address their changes and then ask for
 * a refresh, which loads everything again. The invitations shown last are kept as well, because a
 * row knows only an id while a link needs the token and the address.
 */
import { get } from '../../../../pages/shared/api.ts';
import { MANAGERS } from '../../../../shared/teamRoles.ts';
import { fillList } from '../fillList.ts';
import { localDate } from '../localTimes.ts';
import { closeDialog, copy, openDialog, part } from '../page.ts';
import { invitationLink } from './invitationLink.ts';
import type { Invitation, Team, TeamMember } from './types.ts';
import { roleName } from './words.ts';

const DIALOG = 'teamDetailsModal';

let currentTeamId: number | undefined;
/** The team whose details are open. */
export const currentTeam = () => currentTeamId;
// Listens to the dialog itself, so the id is cleared however it closes, by a button or by the
// Escape key.
part(DIALOG).addEventListener('close', () => {
  currentTeamId = undefined;
});

export const hideTeamDetailsModal = () => closeDialog(DIALOG);

export async function viewTeamDetails(teamId: number): Promise<void> {
  // Set before the requests, so that late answers can be recognised. If team 3 is opened and then
  // team 7, the answer for 3 finds 7 here and is not drawn.
  currentTeamId = teamId;
  try {
    const [{ team }, { members }] = await Promise.all([
      get<{ team: Team }>(`/api/teams/${teamId}`),
      get<{ members: TeamMember[] }>(`/api/teams/${teamId}/members`),
    ]);
    // Needs the role from the first answers, so it can't be asked together with them. Members
    // without a managing role get an empty list and no request is made.
    const invitations = isManager(team) ? await pendingInvitations(teamId) : [];
    // Meanwhile somebody may have opened another team, or closed this one.
    if (currentTeamId === teamId) displayTeamDetails(team, members, invitations);
  } catch (error) {
    console.error('Team details could not be loaded:', error);
    alert('Failed to load team details');
  }
}

/** What is open shows what has changed. */
export async function refreshTeamDetails(): Promise<void> {
  if (currentTeamId) await viewTeamDetails(currentTeamId);
}

const isManager = ({ role }: Team) => MANAGERS.includes(role);

/**
 * A failure gives an empty list, so the rest of the details still appears.
 */
async function pendingInvitations(teamId: number): Promise<Invitation[]> {
  try {
    return (await get<{ invitations: Invitation[] }>(`/api/teams/${teamId}/invitations`)).invitations;
  } catch (error) {
    console.error('The pending invitations could not be loaded:', error);
    return [];
  }
}

export function displayTeamDetails(team: Team, members: TeamMember[], invitations: Invitation[]): void {
  part('teamName').textContent = team.name;
  part('teamRole').textContent = roleName(team.role);
  // Such a field holds the token behind its own prefix; an empty prefix leaves the bare token.
  for (const field of part(DIALOG).querySelectorAll<HTMLInputElement>('[data-before]')) {
    field.value = field.dataset.before + team.broadcast_token;
  }
  // What is marked for managers shows for the managing roles; with another mark it shows for the
  // owner alone.
  for (const reserved of part(DIALOG).querySelectorAll<HTMLElement>('[data-for]')) {
    reserved.hidden = reserved.dataset.for === 'managers' ? !isManager(team) : team.role !== 'owner';
  }
  showMembers(members, isManager(team));
  showInvitations(invitations);
  // A refresh comes through here too, with the dialog already open.
  openDialog(DIALOG);
}

function showMembers(members: TeamMember[], mayRemove: boolean): void {
  // The row carries the user's id, not that of the membership, because the removal addresses
  // members by user. The owner's row gets no keys, even when the owner is looking.
  const rows = members.map(({ user_id: id, name, email, role }) => ({
    id,
    texts: { name: name || email, email, role: roleName(role) },
    hasKeys: mayRemove && role !== 'owner',
  }));
  part('memberCount').textContent = String(members.length);
  fillList('members', 'memberRow', rows);
}

let shownInvitations: Invitation[] = [];

function showInvitations(invitations: Invitation[]): void {
  shownInvitations = invitations;
  const rows = invitations.map(({ id, email, role, invited_by_name, invited_by_email, expires_at }) => ({
    id,
    texts: { email, role: roleName(role), inviter: invited_by_name || invited_by_email, expiry: localDate(expires_at) },
  }));
  // Hides the whole section when there are none, which is also what everybody without a managing
  // role gets.
  part('pendingInvitations').hidden = !invitations.length;
  part('invitationCount').textContent = String(invitations.length);
  fillList('invitations', 'invitationRow', rows);
}

/** For who has no account yet, and so can't find the invitation in a workspace. */
export async function copyInvitationLink(invitationId: number): Promise<void> {
  const invitation = shownInvitations.find(({ id }) => id === invitationId)!;
  alert((await copy(invitationLink(invitation))) ? 'Invitation link copied to clipboard!' : 'Failed to copy link');
}

export async function copyBroadcastToken(): Promise<void> {
  const copied = await copy(part<HTMLInputElement>('broadcastToken').value);
  alert(copied ? 'Broadcast token copied to clipboard!' : 'Failed to copy token');
}

export async function copyBroadcastUrl(field: string): Promise<void> {
  const copied = await copy(part<HTMLInputElement>(field).value);
  alert(copied ? 'Broadcast URL copied to clipboard!' : 'Failed to copy URL');
}
