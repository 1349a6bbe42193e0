import { useEffect, useState } from 'react';
import { findActiveTeam } from '../views/team.ts';
import { type ChatEntry, clearTeamHistory, loadTeamHistory, sendChatMessage } from './messages.ts';

/** What the active team wrote to each other; without one there is no `teamId`. */
export function useTeamChat() {
  const [teamId, setTeamId] = useState<number>();
  const [entries, setEntries] = useState<ChatEntry[]>([]);
  useEffect(() => void findActiveTeam().then((team) => setTeamId(team?.id)), []);
  useEffect(() => {
    if (!teamId) return;
    // Who writes at once has sent something before it comes.
    void loadTeamHistory(teamId).then((earlier) => setEntries((sent) => [...earlier, ...sent]));
  }, [teamId]);

  /** Tells whether it got there. */
  const send = async (text: string): Promise<boolean> => {
    const entry = await sendChatMessage(teamId!, text);
    if (entry) setEntries((entries) => [...entries, entry]);
    return entry !== undefined;
  };
  const clear = async () => {
    if (await clearTeamHistory(teamId!)) setEntries([]);
  };
  return { teamId, entries, send, clear };
}
