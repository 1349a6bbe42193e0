import { createHash } from 'node:crypto';
import type { RequestHandler } from 'express';
import type { AppContainer } from '../appContainer.ts';
import { isDesktopRuntime } from '../config/index.ts';
import type { UserRecord, UserRepository } from '../repositories/UserRepository.ts';
import { percentDecoded } from '../utils/looseValues.ts';

/** Opens an account's outputs and nothing else. Nobody finds the render token from it. */
export const outputTokenOf = ({ id, render_token }: UserRecord): string =>
  `${id}-${createHash('sha256').update(render_token).digest('hex').slice(0, 32)}`;

function ownerOfOutputToken(token: string, users: UserRepository): UserRecord | undefined {
  const account = users.findById(Number.parseInt(token, 10) || 0);
  return account && outputTokenOf(account) === token ? account : undefined;
}

/** Whose outputs a token opens: those of an account, or else of a team. Render pages have nothing else to show. */
export function outputOwnerOf(token: string, container: AppContainer) {
  const users = container.resolve('userRepository');
  const account = users.findByRenderToken(token) ?? ownerOfOutputToken(token, users);
  const team = account ? undefined : container.resolve('teamRepository').findByBroadcastToken(token);
  return { account, team };
}

/** The account whose look a page wears where teams have none of their own: a team's owner lends it his. */
export function resolveFontUserIdFromToken(token: string, container: AppContainer): number | null {
  const { account, team } = outputOwnerOf(token, container);
  return account?.id ?? (team && container.resolve('teamRepository').getOwner(team.id)?.user_id) ?? null;
}

/** Any part of an address that may be a render token, however it is written. */
const LONG_PARTS = /[^/?&=]{32,}/g;

/**
 * Uploaded graphics read the address of the page around them. On the hosted service they are strangers' programs, so it
 * has no token there that opens an account: whoever brings one is sent to the same page with one for its outputs.
 */
export function hideRenderToken(container: AppContainer): RequestHandler {
  return ({ originalUrl }, response, next) => {
    const users = container.resolve('userRepository');
    const hidden = (part: string) => {
      const account = users.findByRenderToken(percentDecoded(part));
      return account ? outputTokenOf(account) : part;
    };
    const address = isDesktopRuntime() ? originalUrl : originalUrl.replace(LONG_PARTS, hidden);
    if (address === originalUrl) next();
    else response.set('Cache-Control', 'no-store').redirect(address);
  };
}
