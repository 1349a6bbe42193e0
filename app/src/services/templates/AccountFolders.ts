import { existsSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { basename } from 'node:path';
import { setImmediate } from 'node:timers/promises';
import { config } from '../../config/index.ts';
import { hasNoAdministrator, isDesktopRuntime } from '../../config/runtime.ts';
import type { Connection } from '../../database/connection.ts';
import { AccountRoom } from '../../repositories/AccountRoom.ts';
import { messageOf, refusal } from '../../utils/errors.ts';
import { type FolderRoots, foldersOf, type Keeper, keeperNamed } from '../../utils/files/accountFolders.ts';
import { entriesOf } from '../../utils/files/filesBelow.ts';
import { setAside } from '../../utils/files/onDisk.ts';
import { countBelow, storeInRoom } from '../../utils/files/storageRoom.ts';

/** The folders of what accounts and teams bring along: they grow within their owner's room, and go with who had them. */
export class AccountFolders {
  private readonly room: AccountRoom;

  constructor(
    db: Connection,
    private readonly roots: FolderRoots = config.paths,
  ) {
    this.room = new AccountRoom(db);
  }

  /** Stores files in a folder that is named like its account or team. */
  store<Result>(folder: string, coming: number, store: () => Promise<Result>): Promise<Result> {
    const keeper = keeperNamed(basename(folder));
    if (isDesktopRuntime() || !keeper) return store();
    const folders = this.room.foldersOf(keeper);
    const taken = async () => {
      for (const each of folders) await countBelow(each);
      return this.room.keptBy(keeper);
    };
    return storeInRoom({ place: folders[0]!, taken, coming }, async () => {
      const result = await store();
      await countBelow(folder);
      if (!this.room.isGone(keeper)) return result;
      await this.remove(keeper);
      throw refusal('teamId' in keeper ? 'This team was deleted' : 'This account was deleted', 404);
    });
  }

  /** After a backup was put back, numbers are given out again, and the folders of who had them before may be there. */
  beginEmpty(keeper: Keeper): void {
    if (hasNoAdministrator()) return;
    for (const folder of foldersOf(keeper, this.roots)) if (existsSync(folder)) setAside(folder);
  }

  /** Something was deleted there: its owner has the room at once. */
  async shrunk(folder: string): Promise<void> {
    if (!isDesktopRuntime()) await countBelow(folder);
  }

  async remove(keeper: Keeper): Promise<void> {
    for (const folder of foldersOf(keeper, this.roots)) {
      try {
        await rm(folder, { recursive: true, force: true, maxRetries: 3 }); // an upload may still write there
      } catch (error) {
        console.warn(`[Files] Could not remove ${folder}: ${messageOf(error)}`);
      }
    }
  }

  /** What a server left that was ended in the middle, or didn't remove them yet. A mended database may have lost accounts. */
  async removeLeft(): Promise<void> {
    if (hasNoAdministrator()) return;
    const { userTemplates, fonts, logos } = this.roots;
    for (const root of [userTemplates, fonts, logos]) {
      for (const { name } of entriesOf(root)) {
        const keeper = keeperNamed(name);
        if (keeper && this.room.isGone(keeper)) await this.remove(keeper);
        await setImmediate();
      }
    }
  }
}
