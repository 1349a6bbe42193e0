/*
 * Lists the teams in a table, where a row's button opens the members of that team. An answer
 * without teams counts as an empty list and brings up the table's empty text.
 */
import { get } from '../../../../pages/shared/api.ts';
import { localDateAndTime } from '../../scripts/localTimes.ts';
import { copyOf } from '../desk/page.ts';
import { fillTable } from './fillTable.ts';
import { showTeamMembers } from './teamMembers.ts';

interface Team {
  id: number;
  name: string;
  owner_name: string | null;
  owner_email: string | null;
  member_count?: number;
  created_at: string;
}

export const loadTeams = () =>
  fillTable({ name: 'teams', columns: 6, empty: 'No teams found' }, async () => {
    const { teams = [] } = await get<{ teams?: Team[] }>('/api/admin/teams');
    return teams.map(rowOf);
  });

function rowOf({ id, name, owner_name, owner_email, member_count, created_at }: Team): HTMLElement {
  const row = copyOf('teamRow', {
    id: String(id),
    name,
    owner: owner_name || owner_email || 'Unknown',
    members: String(member_count ?? 0),
    created: localDateAndTime(created_at) || '-',
  });
  // The row's template must have a button: without one this throws, and fillTable shows the table
  // as failed.
  row.querySelector('button')!.addEventListener('click', () => showTeamMembers(id, name));
  return row;
}
