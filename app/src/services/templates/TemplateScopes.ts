import { randomUUID } from 'node:crypto';
import { existsSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { cp, mkdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { config } from '../../config/index.ts';
import { messageOf, refusal } from '../../utils/errors.ts';
import { entriesOf } from '../../utils/files/filesBelow.ts';
import { sizeBelow } from '../../utils/files/storageRoom.ts';
import { SerialQueue } from '../../utils/turns/SerialQueue.ts';
import type { TeamService } from '../TeamService.ts';
import type { AccountFolders } from './AccountFolders.ts';

/** Whose custom templates a caller sees: those of the team, or his own when he has none. */
export interface TemplateScope {
  userId: number | null;
  teamId: number | null;
  /** The folder below `UserTemplates`; null for an anonymous caller. */
  scopeId: string | null;
}

const TEAM_SCOPE = /^team_(\d+)$/;

/** Decides which folder of custom templates a user works in. */
export class TemplateScopes {
  private readonly migrations = new SerialQueue();

  constructor(
    private readonly teams: Pick<TeamService, 'getActiveTeam' | 'hasEntered'>,
    private readonly userTemplates = config.paths.userTemplates,
    private readonly folders?: Pick<AccountFolders, 'store'>,
  ) {}

  /** Whoever names a scope means no other: he may have switched to another team since he opened something there. */
  async resolveTemplateScope(userId: number | null | undefined, named = ''): Promise<TemplateScope> {
    if (userId === null || userId === undefined) return { userId: null, teamId: null, scopeId: null };
    if (named && !this.mayOpen(userId, named)) throw refusal('It belongs to a team that you are not in.', 403);
    if (named) return { userId, teamId: Number(TEAM_SCOPE.exec(named)?.[1]) || null, scopeId: named };
    const team = this.teams.getActiveTeam(userId);
    if (!team) return { userId, teamId: null, scopeId: String(userId) };
    const scopeId = `team_${team.id}`;
    await this.migrateLegacyTemplatesToTeam(userId, scopeId);
    return { userId, teamId: team.id, scopeId };
  }

  /** Templates run as whoever opens them: a user gets his own, and those of teams that he has entered. */
  mayOpen(userId: number, scopeId: string): boolean {
    const team = TEAM_SCOPE.exec(scopeId)?.[1];
    return team ? this.teams.hasEntered(Number(team), userId) : scopeId === String(userId);
  }

  /** A user's personal templates are copied into each team once, when he first works there. */
  async migrateLegacyTemplatesToTeam(userId: number, teamScopeId: string): Promise<void> {
    const source = join(this.userTemplates, String(userId));
    const target = join(this.userTemplates, teamScopeId);
    const marker = join(target, `.legacy-user-${userId}-migrated`);
    const isDue = () => existsSync(source) && !existsSync(marker);
    if (!isDue()) return;
    await this.migrations.run(teamScopeId, async () => {
      if (!isDue()) return;
      try {
        const copy = () => copyTemplates(source, target, marker, userId);
        await (this.folders?.store(target, await sizeBelow(source), copy) ?? copy());
        console.log(`[Templates] Migrated legacy templates for user ${userId} to ${teamScopeId}`);
      } catch (error) {
        console.error(`[Templates] Migrating legacy templates for user ${userId} failed: ${messageOf(error)}`);
      }
    });
  }
}

/** Copies out of sight; then all templates appear at once, together with the marker, or none does. */
async function copyTemplates(source: string, target: string, marker: string, userId: number): Promise<void> {
  const staging = join(target, `.legacy-user-${userId}-${randomUUID()}`);
  await mkdir(staging, { recursive: true });
  try {
    const folders = entriesOf(source).filter((entry) => entry.isDirectory() && !entry.name.startsWith('.'));
    for (const { name } of folders) await cp(join(source, name), join(staging, name), { recursive: true });
    reveal(
      folders.map(({ name }) => name),
      staging,
      target,
      marker,
      userId,
    );
  } finally {
    await rm(staging, { recursive: true, force: true });
  }
}

function reveal(names: string[], staging: string, target: string, marker: string, userId: number): void {
  const placed: string[] = [];
  try {
    for (const name of names) {
      const place = freePlace(target, name, userId);
      renameSync(join(staging, name), place);
      placed.push(place);
    }
    writeFileSync(marker, `${new Date().toISOString()}\n`);
  } catch (error) {
    for (const place of [...placed, marker]) rmSync(place, { recursive: true, force: true });
    throw error;
  }
}

function freePlace(target: string, name: string, userId: number): string {
  for (let number = 0; ; number += 1) {
    const suffix = ['', `-user-${userId}`][number] ?? `-user-${userId}-${number}`;
    const place = join(target, `${name}${suffix}`);
    if (!existsSync(place)) return place;
  }
}
