/*
 * Reads and changes what people see of media assets and collections: tags, references, titles and
 * the items of a collection. A change to an existing record first makes sure that the media path
 * still fits its asset, then asks the library for permission, and last hands `session.update` a
 * function that builds the new value from the stored one. Checks that depend on the stored value
 * sit inside that function, where throwing gives up the change. A new collection has no earlier
 * state, so its records are plain writes, one after the other.
 */
import { randomBytes } from 'node:crypto';
import { setTimeout } from 'node:timers/promises';
import type { RecordCollection } from '../../../shared/recordLibrary.ts';
import { messageOf, refusal, ServiceError } from '../../utils/errors.ts';
import { asText, isRecord } from '../../utils/looseValues.ts';
import { readMediaSource, search } from './assets.ts';
import { connectionError } from './failures.ts';
import { eachOf } from './listing.ts';
import { isRecordId, mediaAssetId } from './mediaPaths.ts';
import type { RecordValue } from './RecordLine.ts';
import type { RecordSessionHandle } from './SessionPool.ts';

const MAX_COLLECTIONS = 10_000;
const LONGEST_NAME = 240;
/**
 * Five tries have four pauses between them, so an unanswered question costs about four seconds
 * plus the reads.
 */
const PERMISSION_TRIES = 5;
const PERMISSION_PAUSE_MS = 1000;
/** The library's own tags begin with this. People neither see nor set them. */
const SYSTEM_TAG = /^nxt-/i;
const HIDDEN_TAG = 'nxt-deleted';

const isText = (value: unknown): value is string => typeof value === 'string';
const isSystemTag = (tag: unknown) => isText(tag) && SYSTEM_TAG.test(tag);
/**
 * A Set keeps the first of equal values in its place, so the order of the list survives.
 */
export const unique = <Value>(values: Value[]): Value[] => [...new Set(values)];

export interface RecordMediaDetails {
  tags: string[];
  references: number;
}

/**
 * Fails when the asset plays another file by now, so the details never belong to a different file
 * than the path names.
 */
export async function mediaDetails(session: RecordSessionHandle, mediaPath: string): Promise<RecordMediaDetails> {
  await readMediaSource(session, mediaPath);
  const asset = mediaAssetId(mediaPath);
  const [tags, references] = await Promise.all([
    session.read(`${asset}:general.tags`),
    session.read(`${asset}:asset.refs?`, true),
  ]);
  const message = 'Record library returned invalid media metadata';
  // Unlike tags, a missing list of references is a failure: taking it for none would make the
  // asset look unused.
  if (!Array.isArray(references.value)) throw connectionError(message);
  return { tags: visible(listIn(tags, message)), references: references.value.length };
}

const visible = (tags: unknown[]) => tags.filter((tag): tag is string => isText(tag) && !isSystemTag(tag));

/** The list that a record holds; none is an empty one. */
function listIn({ value = [] }: RecordValue, message: string): unknown[] {
  // The default stands in for a missing value only; null or a single text ends in the failure
  // below.
  if (Array.isArray(value)) return value;
  throw connectionError(message);
}

export interface TagChange {
  wanted: string[];
  /** What the caller has seen. */
  expected: string[];
}

/**
 * Checks what a page sent. An empty list is allowed and removes every visible tag; anything but a
 * list becomes one blank tag and is refused with the blank ones.
 */
export function tagChange(tags: unknown, expected: unknown): TagChange {
  const wanted = Array.isArray(tags) ? tags.map((tag) => (isText(tag) ? tag.trim() : '')) : [''];
  if (wanted.some((tag) => !tag || isSystemTag(tag))) throw refusal('Invalid media tags');
  // Kept untrimmed and in its order, because `updateTags` compares it literally.
  if (Array.isArray(expected) && expected.every(isText)) return { wanted, expected };
  throw refusal('The original media tags are required');
}

/** Replaces the tags that people see, as long as they are still what the caller has seen. */
export async function updateTags(
  session: RecordSessionHandle,
  mediaPath: string,
  { wanted, expected }: TagChange,
): Promise<void> {
  await readMediaSource(session, mediaPath);
  const asset = mediaAssetId(mediaPath);
  await requireAssetPermission(session, asset, 'write');
  await session.update(`${asset}:general.tags`, (record) => {
    const stored = listIn(record, 'Record library returned invalid tags');
    // Order counts: with ['nxt-a', 'x', 'y'] stored, ['x', 'y'] passes and ['y', 'x'] is refused.
    if (JSON.stringify(visible(stored)) !== JSON.stringify(expected)) {
      throw refusal('Media tags changed; reload and try again', 409);
    }
    // System tags are hidden from the caller, so they have to be put back here or the change would
    // delete them. From ['nxt-a', 'x'] and the wanted ['y', 'y'] comes ['nxt-a', 'y'].
    return { ...record, value: unique([...stored.filter(isSystemTag), ...wanted]) };
  });
}

/** The library works out what somebody may do: at first it knows of nothing. */
async function requireAssetPermission(
  session: RecordSessionHandle,
  asset: string,
  action: 'write' | 'delete',
): Promise<void> {
  const name = `${JSON.stringify({ type: 'asset', user: session.userId, asset })}:permission?`;
  for (let attempt = 1; attempt <= PERMISSION_TRIES; attempt += 1) {
    // An answer that carries an error counts as well; without a list of permissions it fails on
    // the next line.
    const { permissions } = await session.read(name, (value) => Array.isArray(value.permissions) || 'error' in value);
    if (!Array.isArray(permissions)) throw connectionError('Record library permissions are unavailable');
    if (permissions.filter(isRecord).some(action === 'write' ? allowsWriting : allowsHiding)) return;
    // Only an empty list means that the library may still be working it out. One that grants other
    // things is final, and asking again is pointless.
    if (permissions.length > 0) break;
    if (attempt < PERMISSION_TRIES) await setTimeout(PERMISSION_PAUSE_MS);
  }
  throw refusal(`Record library ${action} permission denied`, 403);
}

const allowsWriting = ({ type, method }: RecordValue) => type === 'asset' && method === 'write';
/**
 * Hiding is done by setting a tag, so the permission looked for is the one to set that very tag.
 */
const allowsHiding = ({ type, tags }: RecordValue) =>
  type === 'tag' && Array.isArray(tags) && tags.includes(HIDDEN_TAG);

export async function listCollections(session: RecordSessionHandle): Promise<RecordCollection[]> {
  const { hits, total, relation } = await search(session, MAX_COLLECTIONS, 'types.keyword:collection');
  // Part of the collections is worse than none here, so an inexact total or missing hits fail the
  // whole list.
  if (relation !== 'eq' || total > hits.length) {
    throw connectionError(`Record library exceeds the ${MAX_COLLECTIONS} collection indexing limit`);
  }
  const collections = await eachOf(hits, async (id): Promise<RecordCollection> => {
    const [title, pipeline] = await Promise.all([
      session.read(`${id}:asset.title?`, true),
      session.read(`${id}:pipeline`),
    ]);
    return { id, name: asText(title.value), writable: takesMedia(pipeline) };
  });
  // Collections with a blank title are left out, as nobody could tell them apart.
  return collections.filter(({ name }) => name.trim()).sort((a, b) => a.name.localeCompare(b.name));
}

/** Others are filled by the library itself, or only point to one. */
const takesMedia = ({ assetType, type, bookmarkId }: RecordValue) => assetType === 'collection' && !type && !bookmarkId;

export function collectionName(wanted: string): string {
  const name = wanted.trim();
  // The length is measured after trimming: 240 characters pass, 241 don't.
  if (name && name.length <= LONGEST_NAME) return name;
  throw refusal('Invalid collection name');
}

/**
 * The title is written first and outside `mayRemain`, so its failure is passed on as it is. Once
 * it is stored, a failure of either later write warns of the leftover.
 */
export async function createCollection(session: RecordSessionHandle, name: string) {
  const id = randomBytes(12).toString('hex');
  await session.write(`${id}:general.title`, { value: name });
  await mayRemain('collection', async () => {
    await session.write(`${id}:pipeline`, { assetType: 'collection' });
    await session.write(`${id}:pipeline.items`, { value: [] });
  });
  return { id, name };
}

/** Nothing is taken back: a failure tells that a part may be there. */
export async function mayRemain<Result>(what: string, work: () => Promise<Result>): Promise<Result> {
  try {
    // The await matters: without it a rejected promise would leave this function past the catch.
    return await work();
  } catch (cause) {
    const told = `${messageOf(cause)} (an incomplete ${what} may remain on the server)`;
    throw new ServiceError(told, { statusCode: 502, cause });
  }
}

export function collectionId(wanted: unknown): string {
  if (isRecordId(wanted)) return wanted;
  throw refusal('Invalid collection identifier');
}

export async function addToCollection(
  session: RecordSessionHandle,
  mediaPath: string,
  collection: string,
): Promise<void> {
  await readMediaSource(session, mediaPath);
  // Asked anew, since the collection may have changed after it was listed as writable.
  if (!takesMedia(await session.read(`${collection}:pipeline`))) throw refusal('This collection cannot accept media');
  await requireAssetPermission(session, collection, 'write');
  await session.update(`${collection}:pipeline.items`, (record) => {
    const items = listIn(record, 'Record library returned invalid collection items');
    // Adding an asset twice changes nothing: its id keeps the place it has.
    return { ...record, value: unique([...items, mediaAssetId(mediaPath)]) };
  });
}

/** Hides an asset. It stays on the server, with its file. */
export async function hideMedia(
  session: RecordSessionHandle,
  mediaPath: string,
  allowReferences: boolean,
): Promise<void> {
  await readMediaSource(session, mediaPath);
  const asset = mediaAssetId(mediaPath);
  await requireAssetPermission(session, asset, 'delete');
  const { value: references } = await session.read(`${asset}:asset.refs?`, true);
  if (!Array.isArray(references)) throw connectionError('Record library returned invalid references');
  // References are counted before the tag is set, and the caller can accept them with
  // `allowReferences`.
  if (references.length > 0 && !allowReferences) throw refusal('Media is referenced by other assets', 409);
  await session.update(`${asset}:general.tags`, (record) => {
    const tags = listIn(record, 'Record library returned invalid tags');
    // The other tags stay, and hiding a hidden asset leaves the list as it was.
    return { ...record, value: unique([...tags, HIDDEN_TAG]) };
  });
}
