import { join } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import { isRefusal } from '../../utils/errors.ts';
import type { CacheSourceResponse } from '../media/cacheSource.ts';
import type { TricasterConnection } from '../switchers/TricasterConnectionService.ts';
import type { CachedMediaHandle, CopyStore } from './CopyStore.ts';
import { readSettings } from './cacheSettings.ts';
import type { OpenSource } from './transfer.ts';
import { filename, identity, versionIn } from './versions.ts';

/** A source that takes longer to confirm a copy is out of reach: a show can't wait for it. */
const SOURCE_PATIENCE_MS = 1500;
/** Then nobody asks it for so long. A clip is read in many pieces, and each would wait anew. */
const REST_MS = 10_000;

/** Lends copies that their source confirms as current; in VPN mode, and while it is out of reach, any whole one. */
export function lendingFrom(store: CopyStore, openSource: OpenSource) {
  const askedAgainAt = new Map<number, number>();

  return async (connection: TricasterConnection, mediaPath: string): Promise<CachedMediaHandle | null> => {
    const medium = { connection, mediaPath };
    const isAway = performance.now() < (askedAgainAt.get(connection.id) ?? 0);
    const local = isAway || (await readSettings(store.root)).vpnMode ? await store.acquireLocal(medium) : null;
    if (local) return local;
    const key = identity(connection, mediaPath);
    if (!(await store.entries()).some((entry) => entry.key === key)) return null;
    const asked = openSource(connection, mediaPath, { method: 'HEAD' });
    const unconfirmed = (await isOutOfReach(asked)) ? await store.acquireLocal(medium) : null;
    if (unconfirmed) {
      askedAgainAt.set(connection.id, performance.now() + REST_MS);
      return unconfirmed;
    }
    const answer = await asked;
    const info = versionIn(answer);
    if (!info) return null;
    const bounds = answer.recordBounds ?? { start: 0, end: null };
    return store.acquireFile(join(store.root, filename(connection, mediaPath, info)), { info, bounds });
  };
}

async function isOutOfReach(asked: Promise<CacheSourceResponse>): Promise<boolean> {
  const failed = asked.then(
    (answer) => {
      answer.destroy();
      return false;
    },
    (error) => !isRefusal(error),
  );
  return Promise.race([failed, setTimeout(SOURCE_PATIENCE_MS, true, { ref: false })]);
}
