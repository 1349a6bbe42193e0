/*
 * Lays out the settings page: the theme, the active team with its token, and switches that hold
 * their own state. ActiveTeam starts with the token from activeTeamToken and replaces it, on the
 * page and there, once the server names one.
 */
import { useRef, useState } from 'react';
import { copyText } from '../../../../pages/shared/desktop.ts';
import { activeTeamToken } from '../../../src/scripts/teams/activeTeamToken.ts';
import { ThemeToggle } from '../frame/ThemeToggle.tsx';
import { Button } from '../kit/Button.tsx';
import { Input, Label } from '../kit/Field.tsx';
import { answerOf } from '../server.ts';
import { Choice } from './Choice.tsx';
import type { Team } from './team.ts';
import { useLoading } from './useLoading.ts';
import { Section, View } from './View.tsx';

export const SettingsView = () => (
  <View title="Settings" about="Manage your application preferences and settings">
    <Section title="Appearance" about="Customize how Torva looks and feels">
      <div className="setting">
        <div>
          Theme
          <small>Select your preferred theme or use your system setting</small>
        </div>
        <ThemeToggle />
      </div>
    </Section>
    <Section title="Team Settings" about="Active team and broadcast token">
      <ActiveTeam />
    </Section>
    <Section title="Notifications" about="Control how you receive notifications">
      <Choice title="Email Notifications" about="Receive notifications via email" isOn />
      <Choice title="Push Notifications" about="Receive push notifications in your browser" />
      <Choice title="SMS Notifications" about="Receive notifications via SMS (coming soon)" disabled />
    </Section>
    <Section title="Preferences" about="Customize your experience">
      <Choice title="Auto-save" about="Automatically save your work" isOn />
      <Choice title="Analytics" about="Help us improve by sharing anonymous usage data" isOn />
      <Choice title="Marketing Communications" about="Receive updates about new features and offers" />
    </Section>
  </View>
);

function ActiveTeam() {
  const [team, setTeam] = useState<Team>();
  // The getter itself is passed, so React calls it to set the first state and not on later
  // renders. It is called without its object and must not rely on `this`.
  const [token, setToken] = useState(activeTeamToken.get);
  const field = useRef<HTMLInputElement>(null);
  const { isLoading } = useLoading(async () => {
    const { team } = await answerOf<{ team: Team }>('/api/teams/active');
    // Undefined when the request is refused; the name then reads `No active team` after loading.
    setTeam(team);
    // Without a token from the server the earlier one stays, both in the field and in
    // activeTeamToken.
    if (!team?.broadcast_token) return;
    // Both must be set: the state draws this field, and activeTeamToken is where the next mount
    // starts from.
    setToken(team.broadcast_token);
    activeTeamToken.set(team.broadcast_token);
  }, 'Failed to load active team:');
  // Where the browser refuses, the token is marked for a hand that copies it.
  const copy = () => copyText(token).catch(() => field.current?.select());

  return (
    <>
      <div className="setting">
        <div>Active Team</div>
        <b dir="auto">{isLoading ? 'Loading team...' : (team?.name ?? 'No active team')}</b>
      </div>
      <div className="setting">
        <Label htmlFor="token">Team Token</Label>
        <Input id="token" ref={field} className="token" readOnly placeholder="No token available" value={token} />
        <Button variant="outline" disabled={!token} onClick={copy}>
          Copy
        </Button>
      </div>
    </>
  );
}
