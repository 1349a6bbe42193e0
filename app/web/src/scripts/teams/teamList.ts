/*
 * Shows the account's teams and the active one, and lets the account create a team or switch to
 * another. Loading the list also loads the active team, so one call after a change brings both up
 * to date. Switching stores the new team's broadcast token for this tab before anything is
 * redrawn, then names the team in a dialog.
 */
import { get, post } from '../../../../pages/shared/api.ts';
import { fillList } from '../fillList.ts';
import { localDate } from '../localTimes.ts';
import { closeDialog, openDialog, part, submit } from '../page.ts';
import { activeTeamToken } from './activeTeamToken.ts';
import { attempt } from './attempt.ts';
import type { Team } from './types.ts';
import { roleName } from './words.ts';

/**
 * A single element, made once: appending it again moves it instead of adding a second.
 */
const NO_TEAMS = Object.assign(document.createElement('li'), {
  className: 'empty',
  textContent: 'No teams yet. Create your first team!',
});

export async function loadTeams(): Promise<void> {
  try {
    const { teams } = await get<{ teams: Team[] }>('/api/teams');
    show(teams);
  } catch (error) {
    console.error('The teams could not be loaded:', error);
    // Without the list the active team isn't asked for either, and what was shown before stays.
    return;
  }
  await loadActiveTeam();
}

export async function loadActiveTeam(): Promise<void> {
  try {
    const { team } = await get<{ team: Team }>('/api/teams/active');
    part('activeTeamName').textContent = team.name;
    part('activeTeamRole').textContent = `Your role: ${roleName(team.role)}`;
    part('activeTeamOutputs').dataset.id = String(team.id);
    // Revealed only once the id is in place, since it tells which team the outputs belong to.
    // After a failed request the earlier state remains.
    part('activeTeamOutputs').hidden = false;
  } catch (error) {
    console.error('The active team could not be loaded:', error);
  }
}

function show(teams: Team[]): void {
  const rows = teams.map(({ id, name, role, joined_at }) => ({
    id,
    texts: { name, membership: `${roleName(role)} • Joined ${localDate(joined_at)}` },
  }));
  fillList('teamList', 'teamEntry', rows);
  if (!teams.length) part('teamList').append(NO_TEAMS);
}

export async function switchTeam(teamId: number): Promise<void> {
  const answer = await attempt('switch team', () => post<{ team?: Team }>(`/api/teams/switch/${teamId}`));
  if (!answer) return;
  // An answer may come without a team. The token is then undefined, which removes the stored one
  // instead of leaving that of the team before, and the dialog speaks of "team".
  const { broadcast_token: token, name = 'team' } = answer.team ?? {};
  activeTeamToken.set(token);
  await loadTeams();
  // The dialog's outputs get the id before the dialog opens.
  part('switchedTeamOutputs').dataset.id = String(teamId);
  showTeamSwitchedModal(name);
}

export function showTeamSwitchedModal(name: string): void {
  part('switchedTeamName').textContent = name;
  openDialog('teamSwitchedModal');
}

export const hideTeamSwitchedModal = () => closeDialog('teamSwitchedModal');

export const showCreateTeamModal = () => openDialog('createTeamModal');
export const hideCreateTeamModal = () => closeDialog('createTeamModal');

export async function createTeam(event: SubmitEvent): Promise<void> {
  const created = await submit(event, ({ name }) => attempt('create team', () => post('/api/teams', { name })));
  // After a refusal the dialog stays open with the name still in it.
  if (!created) return;
  hideCreateTeamModal();
  await loadTeams();
  alert('Team created successfully!');
}
