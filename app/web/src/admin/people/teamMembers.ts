/*
 * Shows the members of one team in a dialog and hides it again. The members are fetched first, so
 * after a failed request the dialog stays as it was and an alert appears. While it is open the
 * page is held, and hiding it lets the page go.
 */
import { get } from '../../../../pages/shared/api.ts';
import { holdPage } from '../../scripts/holdPage.ts';
import type { TeamMember } from '../../scripts/teams/types.ts';
import { roleName as capitalizeRole } from '../../scripts/teams/words.ts';
import { copyOf } from '../desk/page.ts';

const dialog = () => document.getElementById('teamMembersModal');

/**
 * Set while the dialog is open; calling it ends the hold.
 */
let releasePage: (() => void) | undefined;

export async function showTeamMembers(teamId: number, teamName: string): Promise<void> {
  try {
    const { members = [] } = await get<{ members?: TeamMember[] }>(`/api/admin/teams/${teamId}/members`);
    show(teamName, members);
  } catch (error) {
    console.error('The members of a team could not be loaded:', error);
    alert('Failed to load team members');
  }
}

function show(teamName: string, members: TeamMember[]): void {
  const [modal, title, content] = [
    dialog(),
    document.getElementById('teamMembersTitle'),
    document.getElementById('teamMembersContent'),
  ];
  if (!modal || !title || !content) return;
  // A name that is written from right to left leaves the rest where it is.
  title.replaceChildren(Object.assign(document.createElement('bdi'), { textContent: teamName }), ' - Members');
  content.replaceChildren(...members.map(entryOf));
  if (!members.length) content.textContent = 'No members found';
  // Has to come before the focus, as a hidden button can't take it.
  modal.hidden = false;
  // Showing another team while the dialog is open keeps the first hold, so a single release is
  // enough.
  releasePage ??= holdPage(modal);
  modal.querySelector('button')?.focus();
}

const entryOf = ({ name, email, role }: TeamMember) =>
  copyOf('teamMember', { name: name || email, email, role: capitalizeRole(role) });

export function hideTeamMembersModal(): void {
  const modal = dialog();
  if (modal) modal.hidden = true;
  // Hiding a dialog that isn't open does nothing here.
  releasePage?.();
  releasePage = undefined;
}
