/*
 * Turns the library's search results into clips that can be played. `listAssets` searches once,
 * then `eachOf` runs a limited number of lanes over the ids, in which `clipOf` reads an asset's
 * records and, if asked for, the size of its file is checked. Assets that can't be played drop out
 * as null, while a failed read ends the whole listing.
 */
import { setTimeout } from 'node:timers/promises';
import { asText } from '../../utils/looseValues.ts';
import { boundsIn, checkFileSize, fileIn, search } from './assets.ts';
import { connectionError } from './failures.ts';
import { isFileId, isRecordId, mediaPathOf, webdavPath } from './mediaPaths.ts';
import type { RecordValue } from './RecordLine.ts';
import type { RecordSessionHandle } from './SessionPool.ts';

const MAX_RESULTS = 10_000;
const AT_ONCE = 16;
/** Ten thousand assets still come in ten seconds, and the outputs keep most of the loop. */
const REST_MS = 5;

export interface RecordClip {
  name: string;
  alias: string;
  path: string;
  filename: string;
  /** Seconds. */
  duration: number | null;
  /**
   * Null unless the files were verified.
   */
  size: number | null;
  createdAt?: number;
  changedAt?: number;
}

/** The assets that can be played. */
export type RecordListing = RecordClip[] & {
  /** Paths whose files the library could say nothing about. */
  unverifiedPaths: string[];
};

export async function listAssets(session: RecordSessionHandle, { verifyFiles = false } = {}): Promise<RecordListing> {
  const { hits, total, relation } = await search(session, MAX_RESULTS);
  if (relation !== 'eq' || total > hits.length) {
    throw connectionError(`Record library exceeds the ${MAX_RESULTS} item indexing limit`);
  }
  // The paths hang on the array itself, so a copy made by spreading or filtering loses them.
  const listing: RecordListing = Object.assign([], { unverifiedPaths: [] });
  const verify = async (clip: RecordClip) => {
    const size = await checkFileSize(session, webdavPath(clip.path));
    if (size === null) listing.unverifiedPaths.push(clip.path);
    // Both 0 and null drop the clip: a missing file silently, an unanswered check with its path
    // noted above.
    return size ? { ...clip, size } : null;
  };
  const unusable: string[] = [];
  const clips = await eachOf(hits, async (id) => {
    const clip = await clipOf(session, id, unusable);
    return clip && verifyFiles ? verify(clip) : clip;
  });
  for (const clip of clips) if (clip) listing.push(clip);
  if (unusable.length > 0) console.warn('[RecordMediaLibrary] Left out assets with unusable files:', unusable);
  // An empty list would look like an empty library, so it is a failure when unverified files are
  // among the reasons.
  if (listing.unverifiedPaths.length > 0 && listing.length === 0) {
    throw connectionError('Record file availability could not be verified; the current index was kept');
  }
  return listing;
}

/** Asks for everything about each asset, a few assets at a time. */
export async function eachOf<Result>(ids: string[], read: (id: string) => Promise<Result>): Promise<Result[]> {
  const results: Result[] = [];
  // All lanes draw from this one iterator, so no id is read twice; the index keeps the results in
  // the order of the ids.
  const waiting = ids.entries();
  const lane = async () => {
    for (const [index, id] of waiting) {
      results[index] = await read(id);
      // For 10,000 ids, 16 lanes rest 625 times each, a little over three seconds in all.
      await setTimeout(REST_MS);
    }
  };
  try {
    await Promise.all(Array.from({ length: AT_ONCE }, lane));
    return results;
  } finally {
    // The other lanes run on after one fails; with the iterator emptied, each stops after its
    // current read.
    Array.from(waiting); // after a failure nobody asks for the rest
  }
}

async function clipOf(session: RecordSessionHandle, id: string, unusable: string[]): Promise<RecordClip | null> {
  const worked = (field: string) => session.read(`${id}:${field}`, true, { optional: true });
  const timed = (field: string) => session.read(`${id}:${field}`, hasTime, { optional: true });
  const [title, source, created, modified, measured] = await Promise.all([
    session.read(`${id}:asset.title?`, true),
    session.read(`${id}:media.source`),
    timed('asset.created?'),
    timed('asset.modified?'),
    worked('asset.duration?'),
  ]);
  const file = fileIn(source);
  if (!file) return null;
  // Both ids become part of the clip's path, so odd ones are reported instead of used.
  if (!isFileId(file) || !isRecordId(id)) {
    unusable.push(id);
    return null;
  }
  const path = mediaPathOf(id, file);
  const name = asText(title.value).trim() ? asText(title.value) : file;
  return {
    name,
    alias: name,
    path,
    filename: path,
    size: null,
    duration: lengthOf(source, measured),
    ...(created.time !== undefined && { createdAt: created.time as number }),
    ...(modified.time !== undefined && { changedAt: modified.time as number }),
  };
}

const hasTime = (value: RecordValue) => Object.hasOwn(value, 'time') || Object.hasOwn(value, 'error');

function lengthOf(source: RecordValue, { value: measured }: RecordValue): number | null {
  const { start, end } = boundsIn(source);
  // `boundsIn` puts 0 for a start it can't use, so the bounds count only if the start was really
  // stored. From 10 to 25 gives 15; an end of 25 without a start falls back to the measured
  // length.
  if (source.start === start && end !== null) return end - start;
  return Number.isFinite(measured) && (measured as number) > 0 ? (measured as number) : null;
}
