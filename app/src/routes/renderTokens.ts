import type { Request } from 'express';
import type { UserRecord } from '../repositories/UserRepository.ts';
import { refusal } from '../utils/errors.ts';
import type { ServerContext } from './context.ts';

/** The account behind a render page: the token's own, or the owner of the team whose broadcast token it is. */
export function resolveFontUserIdFromToken({ container }: ServerContext, token: string): number | null {
  const account = container.resolve('userRepository').findByRenderToken(token);
  if (account) return account.id;
  const teams = container.resolve('teamRepository');
  const team = teams.findByBroadcastToken(token);
  return (team && teams.getOwner(team.id)?.user_id) ?? null;
}

/** The account of outside systems and render pages, which have no session: they name its render token in a header. */
export function accountByRenderToken({ container }: ServerContext, request: Request): UserRecord {
  const renderToken = request.get('X-Render-Token');
  if (!renderToken) throw refusal('Missing X-Render-Token header', 401);
  const account = container.resolve('userRepository').findByRenderToken(renderToken);
  if (!account) throw refusal('Invalid render token', 401);
  return account;
}
