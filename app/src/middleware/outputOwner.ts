import type { AppContainer } from '../appContainer.ts';

/** Whose outputs a token opens: those of an account, or else of a team. Render pages have nothing else to show. */
export function outputOwnerOf(token: string, container: AppContainer) {
  const account = container.resolve('userRepository').findByRenderToken(token);
  const team = account ? undefined : container.resolve('teamRepository').findByBroadcastToken(token);
  return { account, team };
}

/** The account whose look a page wears where teams have none of their own: a team's owner lends it his. */
export function resolveFontUserIdFromToken(token: string, container: AppContainer): number | null {
  const { account, team } = outputOwnerOf(token, container);
  return account?.id ?? (team && container.resolve('teamRepository').getOwner(team.id)?.user_id) ?? null;
}
