import { DEFAULT_SECONDS } from '../../../shared/rundown.ts';
import { type NewRundownRow, type RowChange, refuseManyRows } from '../../repositories/rundown/PlaylistRepository.ts';
import { refusal } from '../../utils/errors.ts';
import { asText, isNothing, isRecord, isTooDeep, recordFromJson, without } from '../../utils/looseValues.ts';
import { placementToDbValue } from './placement.ts';

/** What a request says about a row: some keys are columns, all others are the row's data. */
export type RowRequest = Record<string, unknown>;

const isAbsent = (value: unknown) => value === undefined;
const asColumnText = (value: unknown) => (Array.isArray(value) ? value.map(asText).join() : asText(value));

function asSent(value: unknown): unknown {
  if (isNothing(value) || typeof value === 'number' || typeof value === 'string') return value;
  throw refusal('renderTarget, duration and poolId are numbers or texts');
}

const isEmpty = (value: unknown) => !value;

/** Each column: the request key that fills it, when that counts as left out, and what then stands there. */
const COLUMNS = [
  { column: 'template', key: 'template', leftOut: isEmpty, otherwise: 'lower-third.html', stored: asColumnText },
  {
    column: 'placement',
    key: 'placement',
    leftOut: isEmpty,
    otherwise: placementToDbValue(null),
    stored: placementToDbValue,
  },
  { column: 'render_target', key: 'renderTarget', leftOut: isEmpty, otherwise: 1, stored: asSent },
  { column: 'duration', key: 'duration', leftOut: isAbsent, otherwise: DEFAULT_SECONDS, stored: asSent },
  { column: 'fields', key: 'fields', leftOut: isNothing, otherwise: 'f0,f1', stored: asColumnText },
  { column: 'pool_id', key: 'poolId', leftOut: isEmpty, otherwise: null, stored: asSent },
  { column: 'bucket_id', key: 'bucketId', leftOut: isEmpty, otherwise: null, stored: asColumnText },
] as const;

const COLUMN_KEYS = COLUMNS.map(({ key }) => key as string);
/** The id of a new row is drawn: one that was sent must not stand in its data either. */
const NOT_DATA_OF_NEW = new Set([...COLUMN_KEYS, 'id', 'itemId', 'playlistId', 'bucketStartFloor', 'insertAt']);
const NOT_DATA_OF_UPDATE = new Set([...COLUMN_KEYS, 'id', 'itemId', 'playlistId', 'typedOver']);
const NOT_DATA_OF_COPY = new Set([...COLUMN_KEYS, 'id', 'data']);

type Columns = Omit<NewRundownRow, 'playlist_id' | 'item_id' | 'data' | 'position'>;

export function columnsOf(request: RowRequest): Columns {
  const columns = COLUMNS.map(({ column, key, leftOut, otherwise, stored }) => {
    const value = request[key];
    return [column, leftOut(value) ? otherwise : stored(value)];
  });
  return Object.fromEntries(columns);
}

export function dataOfNewRow(request: RowRequest): RowRequest {
  return without(request, NOT_DATA_OF_NEW);
}

/** The data of a whole row that was given out before, as imports and saved rundowns bring it. */
export function dataOfGivenRow(row: RowRequest): RowRequest {
  const kept = recordFromJson(row.data);
  return { ...(isTooDeep(kept) ? {} : kept), ...without(row, NOT_DATA_OF_COPY) };
}

export function changeOf(updates: RowRequest): { columns: RowChange; data: RowRequest } {
  const columns: RowChange = {};
  for (const { column, key, stored } of COLUMNS) {
    const value = updates[key];
    if (!isNothing(value)) columns[column] = stored(value);
  }
  if (updates.bucketId === null) columns.bucket_id = null;
  return { columns, data: without(updates, NOT_DATA_OF_UPDATE) };
}

/** Rows that were given out before, or written by hand; each must have the id by which pages name it. */
export function rowsWithIds(rows: unknown[]): RowRequest[] {
  refuseManyRows(rows.length); // before all of them are written
  const isId = (id: unknown) => typeof id === 'number' || (typeof id === 'string' && id !== '');
  if (!rows.every((row): row is RowRequest => isRecord(row) && isId(row.id)))
    throw new Error('Every playlist item must have a valid id');
  const taken = new Set<string>();
  return rows.map((row, at) => {
    // Whoever chose the second of two with the same id would put the first one on air.
    const own = taken.has(String(row.id)) ? { ...row, id: Date.now() * 1000 + at } : row;
    taken.add(String(own.id));
    return own;
  });
}
