/*
 * Moves rows into and out of the groups of a rundown's timeline and changes the data that group
 * members repeat. A row belongs to a group by its bucket_id, while the group's length, name and
 * collapsed flag stand in the JSON data of its members. Coupling therefore reads the group first,
 * assigns the rows, reads the members again, has their starts laid out in memory and stores the
 * changed data last.
 */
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
  const all = rows.rows(rundown);
  // This has to be read before the assignments below: afterwards a joining row with a lower id
  // could pass for the oldest member and impose its former group's values.
  const group = groupBefore(all.filter((row) => row.bucket_id === bucketId));
  const named = rowsNamed(itemIds, all);
  // Rows that are in the group already don't join again, so they keep their data and count as
  // standing in the layout.
  const joining = new Set(named.filter((row) => row.bucket_id !== bucketId).map((row) => row.id));
  for (const rowKey of joining) rows.assign(rowKey, 'bucket_id', bucketId);

  // Read again after the assignments, so the list holds the joining rows too.
  const members = rows.groupRows(rundown, bucketId).map((row): Member => {
    const joins = joining.has(row.id);
    const data = recordFromJson(row.data);
    return { ...row, joins, data: joins ? { ...withoutGroup(data), ...group.shared } : data };
  });
  const changed = isVideoGroup(members)
    ? coupleClips(members, itemIds, minimumStart)
    : coupleGraphics(members, itemIds, group, longestOf(named));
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
  // A length that can't be read gives NaN here. It is then not shared, and the comparison in
  // coupleGraphics fails, so such a group is never lengthened.
  const seconds = 'bucketDuration' in data ? leadingNumber(data.bucketDuration) : DEFAULT_GROUP_SECONDS;
  const shared: RowData = {};
  if ('bucketDuration' in data && Number.isFinite(seconds)) shared.bucketDuration = seconds;
  if (typeof data.bucketName === 'string' && data.bucketName.trim()) shared.bucketName = data.bucketName.trim();
  if ('bucketCollapsed' in data) shared.bucketCollapsed = Boolean(data.bucketCollapsed);
  return { exists: true, seconds, shared };
}

/**
 * Strips what a row brought from a former group; otherwise its old start and length would mix with
 * the values of the new one.
 */
function withoutGroup({ startOffset, bucketDuration, bucketName, bucketCollapsed, ...data }: RowData): RowData {
  return data;
}

function coupleClips(members: Member[], itemIds: unknown[], minimumStart: number): Member[] {
  const inGivenOrder = byGivenOrder(members, itemIds);
  // The given order counts only if it names every member. Otherwise the order in which the
  // repository answered them stays.
  layOutClips(inGivenOrder.length === members.length ? inGivenOrder : members, minimumStart);
  // All members are stored, because the layout renews the type and trims of those that stood
  // already.
  return members;
}

function coupleGraphics(members: Member[], itemIds: unknown[], group: GroupBefore, longest: number): Member[] {
  const joining = byGivenOrder(members, itemIds).filter((member) => member.joins);
  layOutGraphics(members, joining);
  // Written as a negation so that NaN ends here too. With a group of 10 seconds and a named
  // graphic that needs 14, every member gets a bucketDuration of 14; with 8, only the joining rows
  // are stored.
  if (!group.exists || !(longest > group.seconds)) return joining;
  for (const member of members) member.data.bucketDuration = longest;
  return members;
}

/**
 * Without rows this is minus infinity, which never lengthens a group.
 */
const longestOf = (rows: RundownRow[]) =>
  rows.reduce((longest, row) => Math.max(longest, estimatedSeconds(row)), Number.NEGATIVE_INFINITY);

/** Where item ids stand in a list, as far as rows have them; an id named twice takes its last place. */
export function placesIn(itemIds: unknown[], rows: Pick<RundownRow, 'item_id'>[]): Map<string, number> {
  const known = new Set(rows.map((row) => String(row.item_id)));
  const places = new Map<string, number>();
  for (const [place, itemId] of itemIds.entries()) {
    if (known.has(asText(itemId))) places.set(asText(itemId), place);
  }
  return places;
}

/** An imported rundown may hold an item id twice: then the older row answers to it. */
function rowsNamed(itemIds: unknown[], rows: RundownRow[]): RundownRow[] {
  const places = placesIn(itemIds, rows);
  const byId = new Map<number, RundownRow>();
  for (const row of rows) {
    const other = byId.get(row.item_id);
    // The lower id wins whichever row comes first. The result follows the order of the rows, not
    // of the ids, which is enough for the set and the maximum made from it.
    if (places.has(String(row.item_id)) && !(other && other.id < row.id)) byId.set(row.item_id, row);
  }
  return [...byId.values()];
}

/** The members that are named, in the order they are named. */
function byGivenOrder(members: Member[], itemIds: unknown[]): Member[] {
  const places = placesIn(itemIds, members);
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
  // Thrown before anything is written. The change is then applied to each member's own data, so
  // values that differ between members survive if it leaves them alone.
  if (members.length === 0) throw new Error('Bucket not found or empty');
  for (const member of members) {
    rows.update(member.id, { data: JSON.stringify(change(recordFromJson(member.data))) });
  }
}

/** Takes rows out of a group: they stand right below what remains of it. */
export function releaseRows(rows: PlaylistRepository, rundown: number, bucketId: string, itemIds?: unknown[]): void {
  // The rows are read after this call, so the new order builds on the positions it leaves.
  rows.normalizePlaylistPositions(rundown);
  const all = rows.rows(rundown);
  const members = all.filter((row) => row.bucket_id === bucketId);
  // Without item ids the whole group is released. An id named twice keeps its first place here: 7,
  // 8, 7 releases 7 before 8.
  const asked = [...new Set(itemIds?.map(numericReading) ?? members.map((row) => row.item_id))];
  const places = new Map(asked.map((itemId, place) => [itemId, place]));
  const placeOf = (row: RundownRow) => places.get(row.item_id);
  const released = members.filter((row) => placeOf(row) !== undefined).sort((a, b) => placeOf(a)! - placeOf(b)!);
  if (released.length === 0) return;

  const remaining = members.filter((row) => placeOf(row) === undefined);
  // The whole block goes where the first member stood. Releasing g1 from A, g1, B, g2, g3 gives A,
  // g2, g3, g1, B.
  const order = all.flatMap((row) => {
    if (row === members[0]) return [...remaining, ...released];
    return row.bucket_id === bucketId ? [] : [row];
  });
  // Only the membership ends here; group values left in the data are stripped when coupleRows
  // takes the row into a group again.
  for (const row of released) rows.update(row.id, { bucket_id: null });
  rows.writeOrder(order.map((row) => row.id));
}
