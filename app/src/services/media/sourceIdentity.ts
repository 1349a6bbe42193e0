import { isRecord, parseJson } from '../../utils/looseValues.ts';
import type { TricasterConnection } from '../switchers/TricasterConnectionService.ts';

export type SourceOwner = Pick<TricasterConnection, 'id' | 'user_id' | 'team_id' | 'url' | 'auth'>;

/**
 * What names a source in the names of files that were made from its media: with another address or other credentials
 * it is another one. Which of its addresses is held during a broadcast doesn't count.
 */
export function sourceIdentity({ id, user_id, team_id, url, auth }: SourceOwner): unknown[] {
  return [id, user_id, team_id, url, withoutLock(auth)];
}

function withoutLock(auth: string | null): string | null {
  const settings = parseJson(auth, null);
  if (!isRecord(settings) || !('lockedRoute' in settings)) return auth;
  const { lockedRoute: _held, ...lasting } = settings;
  return JSON.stringify(lasting);
}
