/*
 * Sends the changes to a team: its name, its members, its invitations and its deletion. Most of
 * them run through one helper that asks the server, reports success and redraws the open details.
 * The team comes from the id that the details keep, so these dialogs need the details to be open.
 * For the two removals that are confirmed in a dialog, a module variable carries the chosen id
 * from the opening to the confirmation.
 */
import { post, put, remove } from '../../../../pages/shared/api.ts';
import { closeDialog, openDialog, part, submit } from '../page.ts';
import { attempt } from './attempt.ts';
import { currentTeam, hideTeamDetailsModal, refreshTeamDetails } from './teamDetails.ts';
import { loadTeams } from './teamList.ts';

// What owners and admins change from a team's open details. The server decides who may.

/** Asks for a change, says that it is made, and shows it. */
async function change(what: string, ask: () => Promise<unknown>, made: string): Promise<void> {
  // After a refusal the user has already been told why, so neither the success message nor the
  // redraw follows.
  if (!(await attempt(what, ask))) return;
  alert(made);
  await refreshTeamDetails();
}

export function showRenameTeamModal(): void {
  openDialog('renameTeamModal');
  const field = part<HTMLInputElement>('changedTeamName');
  field.value = part('teamName').textContent;
  // The old name is selected, so that typing replaces it.
  field.select();
}
export const hideRenameTeamModal = () => closeDialog('renameTeamModal');

export const submitRenameTeam = (event: SubmitEvent) =>
  submit(event, async ({ name = '' }) => {
    // A name of blanks trims to nothing: no request is sent and the dialog stays open.
    if (!name.trim()) return;
    hideRenameTeamModal();
    // Not awaited, so the form's handler ends while the request is still running. The team's id is
    // read now and no longer depends on the details staying open.
    renameTeam(currentTeam()!, name.trim());
  });

export async function renameTeam(teamId: number, name: string): Promise<void> {
  await change('rename team', () => put(`/api/teams/${teamId}`, { name }), 'Team renamed successfully!');
  // Runs after a refusal too, since the helper doesn't tell how it ended; the list then simply
  // shows the server's state.
  await loadTeams();
}

export const showAddUserModal = () => openDialog('addUserModal');
export const hideAddUserModal = () => closeDialog('addUserModal');

export const submitAddUser = (event: SubmitEvent) =>
  submit(event, async ({ email = '' }) => {
    if (!email.trim()) return;
    hideAddUserModal();
    addUserToTeam(currentTeam()!, email.trim());
  });

export const addUserToTeam = (teamId: number, email: string) =>
  change('add user', () => post(`/api/teams/${teamId}/members/add`, { email }), 'User added to team successfully!');

export const showInviteMemberModal = () => openDialog('inviteMemberModal');
export const hideInviteMemberModal = () => closeDialog('inviteMemberModal');

export async function inviteMember(event: SubmitEvent): Promise<void> {
  const path = `/api/teams/${currentTeam()}/members/invite`;
  // The dialog closes only after success, so a refused invitation can be corrected and sent again
  // without typing it anew.
  const invited = await submit(event, (invitation) => attempt('send invitation', () => post(path, invitation)));
  if (!invited) return;
  hideInviteMemberModal();
  alert('Invitation sent successfully!');
  await refreshTeamDetails();
}

/**
 * Set when the dialog opens and read when it is confirmed.
 */
let memberToRemove: number;

export function removeMember(userId: number): void {
  memberToRemove = userId;
  openDialog('removeMemberModal');
}
export const hideRemoveMemberModal = () => closeDialog('removeMemberModal');

export async function confirmRemoveMember(): Promise<void> {
  hideRemoveMemberModal();
  const path = `/api/teams/${currentTeam()}/members/${memberToRemove}`;
  await change('remove member', () => remove(path), 'Member removed successfully!');
}

let invitationToCancel: number;

export function cancelInvitation(invitationId: number): void {
  invitationToCancel = invitationId;
  openDialog('cancelInvitationModal');
}
export const hideCancelInvitationModal = () => closeDialog('cancelInvitationModal');

export async function confirmCancelInvitation(): Promise<void> {
  hideCancelInvitationModal();
  const path = `/api/teams/invitations/${invitationToCancel}`;
  await change('cancel invitation', () => remove(path), 'Invitation cancelled successfully!');
}

export const deleteTeam = () => openDialog('deleteTeamModal');
export const hideDeleteTeamModal = () => closeDialog('deleteTeamModal');

export async function confirmDeleteTeam(): Promise<void> {
  // Built before the details close, because closing them clears the current team and the path
  // would then end in "undefined".
  const path = `/api/teams/${currentTeam()}`;
  hideDeleteTeamModal();
  hideTeamDetailsModal();
  // Uses the bare attempt instead of the helper above: the details are closed and there is no team
  // left to redraw.
  if (!(await attempt('delete team', () => remove(path)))) return;
  await loadTeams();
  alert('Team deleted successfully!');
}
