import type { PlaylistRepository, RundownRow } from '../../repositories/rundown/PlaylistRepository.ts';
import { asText, leadingNumber, numericReading, recordFromJson } from '../../utils/looseValues.ts';
import type { RowData } from './playlistItem.ts';
import {
  DEFAULT_GROUP_SECONDS,
  estimatedSeconds,
  isVideoGroup,
  layOutClips,
  layOutGraphics,
  type Member,
} from './timelineLayout.ts';

/** Puts rows into a group, behind what stands on its timeline already. */
export function coupleRows(
  rows: PlaylistRepository,
  rundown: number,
  itemIds: unknown[],
  bucketId: string,
  minimumStart: number,
): void {
  const group = groupBefore(rows.groupRows(rundown, bucketId));
  const named = itemIds.map((itemId) => rows.row(rundown, itemId)).filter((row) => row !== undefined);
  const joining = new Set(named.filter((row) => row.bucket_id !== bucketId).map((row) => row.id));
  for (const rowKey of joining) rows.assign(rowKey, 'bucket_id', bucketId);

  const members = rows.groupRows(rundown, bucketId).map((row): Member => {
    const joins = joining.has(row.id);
    const data = recordFromJson(row.data);
    return { ...row, joins, data: joins ? { ...withoutGroup(data), ...group.shared } : data };
  });
  const changed = isVideoGroup(members)
    ? coupleClips(members, itemIds, minimumStart)
    : coupleGraphics(members, itemIds, group, Math.max(...named.map(estimatedSeconds)));
  for (const member of changed) rows.update(member.id, { data: JSON.stringify(member.data) });
}

interface GroupBefore {
  exists: boolean;
  seconds: number;
  /** What the group's rows carry alike. */
  shared: RowData;
}

/** The oldest member tells the group's length, name and flag. */
function groupBefore(members: RundownRow[]): GroupBefore {
  if (members.length === 0) return { exists: false, seconds: DEFAULT_GROUP_SECONDS, shared: {} };
  const oldest = members.reduce((first, row) => (row.id < first.id ? row : first));
  const data = recordFromJson(oldest.data);
  const seconds = 'bucketDuration' in data ? leadingNumber(data.bucketDuration) : DEFAULT_GROUP_SECONDS;
  const shared: RowData = {};
  if ('bucketDuration' in data && Number.isFinite(seconds)) shared.bucketDuration = seconds;
  if (typeof data.bucketName === 'string' && data.bucketName.trim()) shared.bucketName = data.bucketName.trim();
  if ('bucketCollapsed' in data) shared.bucketCollapsed = Boolean(data.bucketCollapsed);
  return { exists: true, seconds, shared };
}

function withoutGroup({ startOffset, bucketDuration, bucketName, bucketCollapsed, ...data }: RowData): RowData {
  return data;
}

function coupleClips(members: Member[], itemIds: unknown[], minimumStart: number): Member[] {
  const inGivenOrder = byGivenOrder(members, itemIds);
  layOutClips(inGivenOrder.length === members.length ? inGivenOrder : members, minimumStart);
  return members;
}

function coupleGraphics(members: Member[], itemIds: unknown[], group: GroupBefore, longest: number): Member[] {
  const joining = byGivenOrder(members, itemIds).filter((member) => member.joins);
  layOutGraphics(members, joining);
  if (!group.exists || !(longest > group.seconds)) return joining;
  for (const member of members) member.data.bucketDuration = longest;
  return members;
}

/** The members that are named, in the order they are named; an id named twice takes its last place. */
function byGivenOrder(members: Member[], itemIds: unknown[]): Member[] {
  const places = new Map(itemIds.map((itemId, place) => [asText(itemId), place]));
  const placeOf = (member: Member) => places.get(String(member.item_id));
  return members.filter((member) => placeOf(member) !== undefined).sort((a, b) => placeOf(a)! - placeOf(b)!);
}

export function changeGroupData(
  rows: PlaylistRepository,
  rundown: number,
  bucketId: string,
  change: (data: RowData) => RowData,
): void {
  const members = rows.groupRows(rundown, bucketId);
  if (members.length === 0) throw new Error('Bucket not found or empty');
  for (const member of members) {
    rows.update(member.id, { data: JSON.stringify(change(recordFromJson(member.data))) });
  }
}

/** Takes rows out of a group: they stand right below what remains of it. */
export function releaseRows(rows: PlaylistRepository, rundown: number, bucketId: string, itemIds?: unknown[]): void {
  rows.normalizePlaylistPositions(rundown);
  const all = rows.rows(rundown);
  const members = all.filter((row) => row.bucket_id === bucketId);
  const asked = new Set(itemIds?.map(numericReading) ?? members.map((row) => row.item_id));
  const released = [...asked].flatMap((itemId) => members.filter((row) => row.item_id === itemId));
  if (released.length === 0) return;

  const remaining = members.filter((row) => !released.includes(row));
  const order = all.flatMap((row) => {
    if (row === members[0]) return [...remaining, ...released];
    return members.includes(row) ? [] : [row];
  });
  for (const row of released) rows.update(row.id, { bucket_id: null });
  rows.writeOrder(order.map((row) => row.id));
}
