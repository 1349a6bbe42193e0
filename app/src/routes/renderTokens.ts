import type { ServerContext } from './context.ts';

/** The account behind a render page: the token's own, or the owner of the team whose broadcast token it is. */
export function resolveFontUserIdFromToken({ container }: ServerContext, token: string): number | null {
  const account = container.resolve('userRepository').findByRenderToken(token);
  if (account) return account.id;
  const teams = container.resolve('teamRepository');
  const team = teams.findByBroadcastToken(token);
  return (team && teams.getOwner(team.id)?.user_id) ?? null;
}
