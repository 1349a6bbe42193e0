import type { MediaClip } from '../../../../shared/media.ts';
import type {
  RecordCollection,
  RecordCollectionsAnswer,
  RecordMetadataAnswer,
  RecordTagsChange,
} from '../../../../shared/recordLibrary.ts';
import { ApiError, request } from '../../../shared/api.ts';
import { findEntry } from '../../../shared/media/catalogEntries.ts';
import { addressOf } from '../../../shared/media/connections.ts';
import { nameAtSource } from '../../../shared/media/files.ts';
import { attempt, note } from '../../../shared/notices.ts';
import { describe } from './fileWork.ts';

/** A library may first have to look for an address that answers, and asks several times who may do what. */
const LIBRARY_PATIENCE_MS = 60_000;
const CONFLICT = 409;

const ask = <Answer>(path: string, options: { method?: 'PATCH' | 'DELETE'; body?: object } = {}) =>
  request<Answer>(path, { ...options, timeout: LIBRARY_PATIENCE_MS });

const addressIn = (id: number) => `${addressOf(id)}/record-library`;

/** What a record library says of a clip; nothing while it doesn't answer. */
export async function readTags({ connectionId, path }: MediaClip): Promise<string[] | undefined> {
  const address = `${addressIn(connectionId)}/metadata?${new URLSearchParams({ path })}`;
  return (await attempt('The tags could not be read', () => ask<RecordMetadataAnswer>(address)))?.tags;
}

/** The tags as they stand in the library then: never over what somebody else has written meanwhile. Nothing if it failed. */
export async function changeTags(file: MediaClip, tags: string[], seen: string[]): Promise<string[] | undefined> {
  const { connectionId, path } = file;
  const body: RecordTagsChange = { path, tags, expectedTags: seen };
  const objection = await attempt(`The tags of ${nameAtSource(file)} were not changed`, () =>
    objectionTo(ask(`${addressIn(connectionId)}/metadata`, { method: 'PATCH', body })),
  );
  if (objection === undefined) return undefined;
  const stored = (await readTags(file)) ?? seen;
  void tellCatalog(file, stored);
  if (objection) note(`Somebody else has changed the tags of ${nameAtSource(file)}: these are the new ones`);
  return stored;
}

/** There they are searched for. */
async function tellCatalog(file: MediaClip, tags: string[]): Promise<void> {
  const entry = await findEntry(file).catch(() => undefined);
  if (entry) await describe(entry, { tags });
}

export async function readCollections(connectionId: number): Promise<RecordCollection[]> {
  const address = `${addressIn(connectionId)}/collections`;
  const answer = await attempt('The collections could not be read', () => ask<RecordCollectionsAnswer>(address));
  return (answer?.collections ?? []).filter(({ writable }) => writable);
}

export async function makeCollection(connectionId: number, folder: string): Promise<string | undefined> {
  const address = `${addressOf(connectionId)}/media-library/collections`;
  const answer = await attempt('The collection was not made', () =>
    ask<{ collection: { id: string } }>(address, { body: { folder } }),
  );
  return answer?.collection.id;
}

export async function addToCollection(file: MediaClip, collectionId: string): Promise<boolean> {
  const { connectionId, path } = file;
  const answer = await attempt(`${nameAtSource(file)} was not added to the collection`, () =>
    ask(`${addressIn(connectionId)}/collections`, { body: { path, collectionId } }),
  );
  return answer !== undefined;
}

/** Its file stays in the library. What speaks against it comes back, such as others that use it. */
export async function hideAsset(file: MediaClip, allowReferences: boolean): Promise<string | undefined> {
  const { connectionId, path } = file;
  const body = { path, allowReferences };
  return attempt(`${nameAtSource(file)} was not hidden`, () =>
    objectionTo(ask(`${addressOf(connectionId)}/media-library`, { method: 'DELETE', body })),
  );
}

/** Why the library wants to be asked again, in its words; empty when it did as it was told. */
const objectionTo = (asked: Promise<unknown>): Promise<string> =>
  asked.then(
    () => '',
    (error) => {
      if (error instanceof ApiError && error.status === CONFLICT) return error.message;
      throw error;
    },
  );
