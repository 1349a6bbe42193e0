import type { Relayed } from '../../../../shared/desktop.ts';
import { type ApiError, wordsOf } from '../../../shared/api.ts';
import { say } from '../../../shared/notices.ts';
import { desk } from '../desk.ts';

/** What an update answers that named a team. */
interface TeamAnswer {
  /** The account doesn't belong to it, and its outputs got nothing. */
  teamError?: string;
}

/** Waits for the answer to something that a team was told, and leaves its broadcast when it says that this is over. */
export async function answerForTeam(token: string, asked: Promise<Relayed>): Promise<Relayed & { isOver: boolean }> {
  const answer = await asked.catch((error) => ({
    success: false as const,
    error: wordsOf(error),
    statusCode: (error as ApiError).status,
  }));
  const isOver = answer.success
    ? Boolean((answer.data as TeamAnswer | undefined)?.teamError)
    : [401, 403].includes(answer.statusCode ?? 0);
  if (isOver) leaveBroadcast(token);
  return { ...answer, isOver };
}

/** The account is no longer in a team that it broadcast to. It may broadcast to another by now. */
function leaveBroadcast(token: string): void {
  const { team } = desk.get();
  if (!team.on || team.token !== token) return;
  const text = `${team.name} doesn’t get it any more: this account is no longer in that team`;
  desk.set({ team: { ...team, on: false } });
  say({ text, problem: true });
}
