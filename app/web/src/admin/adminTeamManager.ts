/*
 * Loads the teams where the page has a `teamsBody`, and offers the functions for teams and members
 * to the page either way.
 */
import { offer } from '../scripts/page.ts';
import { whenReady } from './desk/page.ts';
import { hideTeamMembersModal, showTeamMembers } from './people/teamMembers.ts';
import { loadTeams } from './people/teams.ts';

function initializeAdminTeamManager(): void {
  if (document.getElementById('teamsBody')) loadTeams();
}

offer({ showTeamMembers, hideTeamMembersModal });
Object.assign(window, { adminTeamManager: { loadTeams } });
whenReady(initializeAdminTeamManager);
