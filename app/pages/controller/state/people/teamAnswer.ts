import { say } from '../../../shared/notices.ts';
import { desk } from '../desk.ts';

/** What an update answers that named a team. */
export interface TeamAnswer {
  /** The account doesn't belong to it, and its outputs got nothing. */
  teamError?: string;
}

/** The account is no longer in a team that it broadcast to. It may broadcast to another by now. */
export function leaveBroadcast(token: string): void {
  const { team } = desk.get();
  if (!team.on || team.token !== token) return;
  const text = `${team.name} doesn’t get it any more: this account is no longer in that team`;
  desk.set({ team: { ...team, on: false } });
  say({ text, problem: true });
}
