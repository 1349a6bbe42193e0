import { resolve } from 'node:path';
import type { ListedConnection } from '../../repositories/switchers/TricasterConnectionRepository.ts';
import { sourceTypeOf } from '../switchers/sourceTypes.ts';
import type { TricasterConnectionService } from '../switchers/TricasterConnectionService.ts';

const DEFAULT_POOL_SOURCE_NAME = 'Torva Media Pool';

export interface PoolOwner {
  userId: number;
  teamId: number | null;
}

/** The source through which the owner's own pages list a folder. */
export const connectionTo = (folder: string, connections: ListedConnection[]): ListedConnection | undefined =>
  connections.find(
    (connection) => sourceTypeOf(connection) === 'local_folder' && resolve(connection.url.trim()) === resolve(folder),
  );

/**
 * The owner sees the pool as a folder among the sources. One that is there for it already stays as it is, also when the
 * pool moves on: rows play from it.
 */
export function keepPoolConnection(
  service: TricasterConnectionService,
  { userId, teamId }: PoolOwner,
  poolPath: string,
): ListedConnection {
  const connections = service.getConnections(userId, teamId);
  const known = connectionTo(poolPath, connections);
  if (known) return known;
  const managed = {
    sourceType: 'local_folder',
    showOnSwitcher: false,
    useTricasterMediaPlayer: false,
    useNdiVideo: true,
  };
  const former = connections.find(
    (one) => sourceTypeOf(one) === 'local_folder' && one.name.trim() === DEFAULT_POOL_SOURCE_NAME,
  );
  const url = resolve(poolPath);
  if (!former) return service.addConnection(userId, teamId, DEFAULT_POOL_SOURCE_NAME, url, managed);
  const { id, target_ddr: targetDdr } = former;
  service.updateConnection(id, { ...managed, targetDdr, name: DEFAULT_POOL_SOURCE_NAME, url });
  return service.getConnection(id)!;
}
