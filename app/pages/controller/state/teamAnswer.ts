import { desk } from './desk.ts';

/** What an update answers that named a team. */
export interface TeamAnswer {
  /** The account doesn't belong to it, and its outputs got nothing. */
  teamError?: string;
}

/** The account was removed from the team that it broadcasts to. */
export function leaveBroadcast(): void {
  const { team } = desk.get();
  if (!team.on) return;
  const text = `${team.name} doesn’t get it any more: this account is no longer in that team`;
  desk.set({ team: { ...team, on: false }, notice: { text, problem: true } });
}
