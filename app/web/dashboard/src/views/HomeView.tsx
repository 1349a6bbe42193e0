/*
 * Shows the start page: a greeting, the first teams, some links and, for an administrator, two
 * counts. The requests run in turn and each result is stored at once, so that the greeting can
 * appear before the teams. The user comes first because is_admin decides whether the counts are
 * asked for at all.
 */
import { useState } from 'react';
import type { Contact, User } from '../../../src/scripts/types.ts';
import { answerOf } from '../server.ts';
import type { Team } from './team.ts';
import { useLoading } from './useLoading.ts';
import { Counter, Section, View } from './View.tsx';

export function HomeView() {
  const [user, setUser] = useState<User>();
  const [teams, setTeams] = useState<Team[]>([]);
  const [counts, setCounts] = useState({ users: 0, unread: 0 });
  const { isLoading } = useLoading(async () => {
    const { user } = await answerOf<{ user: User }>('/api/auth/me');
    setUser(user);
    // The default covers a refusal, whose answer has no teams.
    const { teams = [] } = await answerOf<{ teams: Team[] }>('/api/teams');
    setTeams(teams);
    if (user?.is_admin) setCounts(await countForAdministrator());
  }, 'Failed to fetch dashboard data:');

  // An empty list tells nothing while loading, so having no teams is claimed only afterwards.
  // Until then a no-break space stands in the caption, keeping its line.
  const areKnown = teams.length > 0 || !isLoading;
  return (
    <View title="Welcome to Torva" about={user && nameOf(user)}>
      {Boolean(user?.is_admin) && (
        <div className="counts">
          <Counter label="Total Users" count={counts.users} />
          <Counter label="Unread Messages" count={counts.unread} />
        </div>
      )}
      <Section title="Your Teams" about={areKnown ? countTeams(teams.length) : '\u00a0'}>
        {areKnown && <FirstTeams teams={teams} />}
      </Section>
      <QuickActions />
    </View>
  );
}

async function countForAdministrator() {
  // Both lists are asked for together, and either one failing rejects the whole, which leaves both
  // counts unchanged. A refused list counts as 0.
  const [{ users = [] }, { contacts = [] }] = await Promise.all([
    answerOf<{ users: User[] }>('/api/admin/users'),
    answerOf<{ contacts: Contact[] }>('/api/admin/contacts'),
  ]);
  return { users: users.length, unread: contacts.filter((contact) => !contact.is_read).length };
}

/**
 * `bdi` keeps a right-to-left name from reordering the words after it.
 */
const nameOf = ({ name, email, is_admin }: User) => (
  <>
    <bdi>{name || email}</bdi> {is_admin ? '(Administrator)' : ''}
  </>
);

/**
 * 1 gives `You have 1 team`, 4 gives `You have 4 teams`.
 */
const countTeams = (count: number) =>
  count ? `You have ${count} team${count === 1 ? '' : 's'}` : 'You have no teams yet. Create one to get started.';

/**
 * With five teams it lists three and then says `And 2 more...`; with exactly three that last line
 * is left out.
 */
function FirstTeams({ teams }: { teams: Team[] }) {
  if (!teams.length) return <p>No teams found</p>;
  return (
    <ul className="lines">
      {teams.slice(0, 3).map(({ id, name, member_count = 0, live_mode }) => (
        <li key={id}>
          <div>
            <b dir="auto">{name}</b>
            <small>
              {member_count} {member_count === 1 ? 'member' : 'members'}
              {live_mode ? ' • Live' : ''}
            </small>
          </div>
        </li>
      ))}
      {teams.length > 3 && (
        <li>
          <small>And {teams.length - 3} more...</small>
        </li>
      )}
    </ul>
  );
}

const ACTIONS = [
  ['/dashboard/teams', 'Manage Teams', 'Create and organize teams'],
  ['/dashboard/account', 'Account Settings', 'Update your profile'],
  ['/dashboard/controller', 'Controller', 'Manage your displays'],
] as const;

const QuickActions = () => (
  <Section title="Quick Actions" about="Common tasks and shortcuts">
    <ul className="lines">
      {ACTIONS.map(([address, title, about]) => (
        <li key={address}>
          <a href={address}>
            <b>{title}</b>
            <small>{about}</small>
          </a>
        </li>
      ))}
    </ul>
  </Section>
);
