import type { SharedSourceSnapshot, SnapshotAnswer } from '../../../shared/mediaCatalog.ts';
import { request } from '../api.ts';
import { slowly } from '../slowly.ts';
import { type CatalogFile, fileOf, type Source } from './catalogNames.ts';
import { connections } from './connections.ts';

export const CATALOG = '/api/media-server/catalog';
const CATALOG_PATIENCE_MS = 120_000;

/** The catalog names no connections, only keys, and tells each when it is given a snapshot. Several can share one. */
const sourceKeys = new Map<string, string>();
const placeOf = ({ id, url }: Pick<Source, 'id' | 'url'>) => `${id} ${url}`;
const keyOf = (source: Source) => sourceKeys.get(placeOf(source));

export type Snapshot = Omit<SharedSourceSnapshot, 'connectionId'>;

/** Tells the catalog what a source has. */
export async function sendSnapshot(source: Source, snapshot: Snapshot): Promise<void> {
  const body: SharedSourceSnapshot = { connectionId: source.id, ...snapshot };
  const send = () => request<SnapshotAnswer>(`${CATALOG}/connection-sync`, { body, timeout: CATALOG_PATIENCE_MS });
  const { sourceKey } = await (snapshot.items.length ? slowly(send) : send());
  sourceKeys.set(placeOf(source), sourceKey);
}

/** Also of sources that don't answer, whose files are still in the catalog. */
export async function learnKeys(sources: readonly Source[]): Promise<void> {
  const unknown = sources.filter((source) => !keyOf(source));
  const nothing = { items: [], completeScan: false };
  await Promise.all(unknown.map((source) => sendSnapshot(source, nothing).catch(() => {})));
}

/**
 * Entries of sources that are no longer there have no file. Where several connections lead to one, it belongs to the
 * one that was asked for.
 */
export function filesOf(items: readonly Parameters<typeof fileOf>[0][], asked: number | null): CatalogFile[] {
  const { list } = connections.get();
  const sources = [...list.filter(({ id }) => id === asked), ...list];
  return items.flatMap((item) => {
    const source = sources.find((each) =>
      'sourceKey' in item ? keyOf(each) === item.sourceKey : each.id === item.connectionId,
    );
    return source ? [fileOf(item, source)] : [];
  });
}
