import { useEffect, useState } from 'react';
import { findActiveTeam } from '../views/team.ts';
import { type ChatEntry, clearTeamHistory, loadTeamHistory, sendChatMessage } from './messages.ts';

/** What the active team wrote to each other; without one there is no `teamId`. */
export function useTeamChat() {
  const [teamId, setTeamId] = useState<number>();
  const [entries, setEntries] = useState<ChatEntry[]>([]);
  useEffect(() => {
    const openChat = async () => {
      const team = await findActiveTeam();
      if (!team) return;
      // What is sent before the earlier messages have come would be missing, or stand there twice.
      setEntries(await loadTeamHistory(team.id));
      setTeamId(team.id);
    };
    void openChat();
  }, []);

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
