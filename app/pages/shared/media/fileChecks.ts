import type { MediaListingAnswer } from '../../../shared/media.ts';
import { request } from '../api.ts';
import { steady } from '../steady.ts';
import { addressOf } from './connections.ts';

/** What a record library said of its files when it was asked for each of them. */
interface FileCheck {
  at: number;
  lost: ReadonlySet<string>;
  /** It could say nothing about these: they count as they did before. */
  unverifiedPaths: string[];
}

/** Ten thousand files over a slow line. */
const CHECK_PATIENCE_MS = 10 * 60_000;
const AGAIN_MS = 10 * 60_000;
const checks = new Map<number, FileCheck>();
const checking = new Set<number>();

/** A record library lists assets, also those whose files are gone. */
export function asChecked(listing: MediaListingAnswer): MediaListingAnswer {
  const check = checks.get(listing.connection.id);
  if (!check) return listing;
  const clips = listing.clips.filter(({ path }) => !check.lost.has(path));
  return { ...listing, clips, unverifiedPaths: check.unverifiedPaths };
}

/** Asks for every file of a listing, in the background and now and then. True when that was done. */
export async function checkFiles({ connection: { id }, clips }: MediaListingAnswer): Promise<boolean> {
  const isFresh = steady() < (checks.get(id)?.at ?? Number.NEGATIVE_INFINITY) + AGAIN_MS;
  if (isFresh || checking.has(id)) return false;
  checking.add(id);
  try {
    const path = `${addressOf(id)}/media?source=filebrowser&verifyRecordFiles=1`;
    const { clips: found, unverifiedPaths } = await request<MediaListingAnswer>(path, { timeout: CHECK_PATIENCE_MS });
    const kept = new Set([...found.map((clip) => clip.path), ...unverifiedPaths]);
    const lost = new Set(clips.map((clip) => clip.path).filter((clip) => !kept.has(clip)));
    checks.set(id, { at: steady(), lost, unverifiedPaths });
    return true;
  } catch {
    return false; // the list as it is serves until the next time
  } finally {
    checking.delete(id);
  }
}
