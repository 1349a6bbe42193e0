/*
 * Lists the user's teams, opens the dialog for a new one and switches the active team. The dialog
 * belongs to CreateTeam, but its ref lives here so that the button can open it; after a creation
 * the same loader runs again to fetch the new list. Switching stores the team's token and then
 * leaves for the settings page.
 */
import { Users } from 'lucide-react';
import { useRef, useState } from 'react';
import { activeTeamToken } from '../../../src/scripts/teams/activeTeamToken.ts';
import type { User } from '../../../src/scripts/types.ts';
import { Button } from '../kit/Button.tsx';
import { Card, CardContent, CardTitle } from '../kit/Card.tsx';
import { Sign } from '../kit/Sign.tsx';
import { answerOf, ask } from '../server.ts';
import { CreateTeam } from './CreateTeam.tsx';
import type { Team } from './team.ts';
import { useLoading } from './useLoading.ts';
import { Loading, View } from './View.tsx';

export function TeamsView() {
  const [user, setUser] = useState<User>();
  const [teams, setTeams] = useState<Team[]>([]);
  const dialog = useRef<HTMLDialogElement>(null);
  const { isLoading, loadAgain } = useLoading(async () => {
    // If either request throws, neither result is stored. A refusal does not throw, so each answer
    // is checked for itself.
    const [me, own] = await Promise.all([
      answerOf<{ user: User }>('/api/auth/me'),
      answerOf<{ teams: Team[] }>('/api/teams'),
    ]);
    if (me.user) setUser(me.user);
    if (own.teams) setTeams(own.teams);
  }, 'Error loading data:');

  if (isLoading) return <Loading />;
  return (
    <View title="Welcome to Torva" about={<bdi>{user?.name || user?.email}</bdi>}>
      <Card>
        <header className="with-action">
          <CardTitle>
            <Sign icon={Users}>👥</Sign> Your Teams
          </CardTitle>
          <Button onClick={() => dialog.current?.showModal()}>+ Create Team</Button>
        </header>
        <CardContent>
          {teams.length ? (
            <ul className="lines">
              {teams.map((team) => (
                <TeamLine key={team.id} team={team} />
              ))}
            </ul>
          ) : (
            <p>No teams yet. Create your first team to get started!</p>
          )}
        </CardContent>
      </Card>
      <CreateTeam dialog={dialog} onCreated={loadAgain} />
    </View>
  );
}

const TeamLine = ({ team: { id, name, role, is_live_mode } }: { team: Team }) => (
  <li>
    <div>
      <b dir="auto">{name}</b>
      <small>
        {role === 'owner' ? 'Owner' : 'Member'}
        {is_live_mode ? ' • 🔴 Live Mode' : ''}
      </small>
    </div>
    <Button variant="outline" size="sm" onClick={() => switchTo(id)}>
      Switch to this team
    </Button>
  </li>
);

/**
 * The row starts this and awaits nothing, so errors end here in the console. A refusal is turned
 * into an error to take the same path, and the page then stays where it is.
 */
async function switchTo(id: number): Promise<void> {
  try {
    const { isDone, answer } = await ask<{ team: Team }>(`/api/teams/switch/${id}`, { method: 'POST' });
    if (!isDone) throw new Error(answer.error ?? 'Unknown error');
    // Comes before leaving the page: SettingsView reads activeTeamToken in its first render and
    // would otherwise start with the former token.
    activeTeamToken.set(answer.team?.broadcast_token);
    location.assign('/dashboard/settings');
  } catch (error) {
    console.error('Error switching team:', error);
  }
}
