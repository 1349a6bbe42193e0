import { join } from 'node:path';
import type { TricasterConnection } from '../switchers/TricasterConnectionService.ts';
import type { CachedMediaHandle, CopyStore } from './CopyStore.ts';
import { readSettings } from './cacheSettings.ts';
import type { OpenSource } from './transfer.ts';
import { filename, identity, versionIn } from './versions.ts';

/** A copy that its source confirms as current; in VPN mode any whole one. */
export async function acquireCurrent(
  store: CopyStore,
  openSource: OpenSource,
  medium: { connection: TricasterConnection; mediaPath: string },
): Promise<CachedMediaHandle | null> {
  const { connection, mediaPath } = medium;
  const local = (await readSettings(store.root)).vpnMode ? await store.acquireLocal(medium) : null;
  if (local) return local;
  const key = identity(connection, mediaPath);
  if (!(await store.entries()).some((entry) => entry.key === key)) return null;
  const answer = await openSource(connection, mediaPath, { method: 'HEAD' });
  answer.destroy();
  const info = versionIn(answer);
  if (!info) return null;
  const bounds = answer.recordBounds ?? { start: 0, end: null };
  return store.acquireFile(join(store.root, filename(connection, mediaPath, info)), { info, bounds });
}
