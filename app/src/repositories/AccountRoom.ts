import { dirname } from 'node:path';
import { isDesktopRuntime } from '../config/runtime.ts';
import type { Connection } from '../database/connection.ts';
import { keptParts } from '../database/schema/kept.ts';
import { foldersOf, type Keeper } from '../utils/files/accountFolders.ts';
import { lastSizeBelow, refuseFullRoom, refuseOnFullDisk } from '../utils/files/storageRoom.ts';

/** Whatever is stored counts as this much at least, and what brings no more is never too much for the disk. */
const LEAST_BYTES = 16 * 1024;

const OWNED = "SELECT team_id FROM team_members WHERE user_id = @userId AND role = 'owner' UNION SELECT @teamId";
const sums = keptParts.map(({ table, owner, size, index }) => {
  const whose = owner === 'team_id' ? 'team_id IN owned' : 'user_id = @userId';
  return `(SELECT total(max(${LEAST_BYTES}, ${size})) FROM ${table} INDEXED BY ${index} WHERE ${whose})`;
});
const KEPT_ROWS = `WITH owned AS MATERIALIZED (${OWNED}) SELECT ${sums.join(' + ')}`;

/**
 * How much each account of the hosted service keeps: its rundowns, bookings, settings and files, and those of all teams
 * that it owns. A team without an owner keeps its own.
 */
export class AccountRoom {
  constructor(private readonly db: Connection) {}

  /**
   * Does a change, unless somebody would keep too much by it or the disk has little left. What makes nothing larger is
   * always done. Most of what a copy needs was there when its original came: `spare` is more room for those.
   */
  growing<Result>(keeper: Keeper, change: () => Result, spare?: { bytes: number }): Result {
    if (isDesktopRuntime()) return change();
    return this.db.transaction(() => {
      const before = this.keptBy(keeper);
      const result = change();
      const kept = this.keptBy(keeper);
      if (kept > before) refuseFullRoom(kept - (spare?.bytes ?? 0));
      if (kept - before > LEAST_BYTES) {
        refuseOnFullDisk(dirname(this.db.name), { holes: this.holes(), part: spare ? 0.5 : 1 });
      }
      return result;
    })();
  }

  /** Where something was deleted, the database writes again before it grows. */
  private holes(): number {
    const [pages, size] = ['freelist_count', 'page_size'].map(
      (each) => this.db.pragma(each, { simple: true }) as number,
    );
    return pages! * size!;
  }

  /** In bytes, with the files as they were last counted. */
  keptBy(keeper: Keeper): number {
    const owner = this.ownerOf(keeper);
    const rows = this.db.prepare(KEPT_ROWS).pluck().get(owner) as number;
    return this.foldersOf(keeper).reduce((sum, folder) => sum + lastSizeBelow(folder), rows);
  }

  /** Of all that count together with it. */
  foldersOf(keeper: Keeper): string[] {
    const { userId, teamId } = this.ownerOf(keeper);
    const teams = this.db.prepare<object, number | null>(OWNED).pluck().all({ userId, teamId });
    return [
      ...(userId === null ? [] : foldersOf({ userId })),
      ...teams.flatMap((team) => (team === null ? [] : foldersOf({ teamId: team }))),
    ];
  }

  /** Whether it was there once and is no longer. After a backup was put back, nobody knows of later ones. */
  isGone(keeper: Keeper): boolean {
    const [id, table, isThere] =
      'teamId' in keeper
        ? [keeper.teamId, 'teams', 'SELECT 1 FROM team_members WHERE team_id = @id']
        : [keeper.userId, 'users', 'SELECT 1 FROM users WHERE id = @id'];
    const wasThere = 'SELECT 1 FROM sqlite_sequence WHERE name = @table AND @id BETWEEN 1 AND seq';
    return this.db.prepare(`${wasThere} AND NOT EXISTS (${isThere})`).get({ id, table }) !== undefined;
  }

  private ownerOf(keeper: Keeper): { userId: number | null; teamId: number | null } {
    if ('userId' in keeper) return { userId: keeper.userId, teamId: null };
    const owner = "SELECT user_id FROM team_members WHERE team_id = ? AND role = 'owner'";
    return {
      userId: this.db.prepare<[number], number>(owner).pluck().get(keeper.teamId) ?? null,
      teamId: keeper.teamId,
    };
  }
}
