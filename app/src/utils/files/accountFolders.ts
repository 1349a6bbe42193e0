import { join } from 'node:path';
import { config } from '../../config/index.ts';

/** Whoever keeps something: an account for itself, or a team. */
export type Keeper = { userId: number } | { teamId: number };

export type FolderRoots = Pick<typeof config.paths, 'fonts' | 'logos' | 'userTemplates'>;

/** Where the templates, fonts and logos of an account or a team lie. */
export function foldersOf(keeper: Keeper, { userTemplates, fonts, logos }: FolderRoots = config.paths): string[] {
  if ('teamId' in keeper) return [join(userTemplates, `team_${keeper.teamId}`)];
  const own = `user_${keeper.userId}`;
  return [join(userTemplates, String(keeper.userId)), join(fonts, own), join(logos, own)];
}

const NAMED = /^(team_|user_|)(\d+)$/;

/** Whose folder it is, by its name. */
export function keeperNamed(folder: string): Keeper | undefined {
  const [, kind, id] = NAMED.exec(folder) ?? [];
  if (!id) return undefined;
  return kind === 'team_' ? { teamId: Number(id) } : { userId: Number(id) };
}
