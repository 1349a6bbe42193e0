/*
 * Turns the JSON that another desktop sends of its pool into the listing that the media sources
 * share. Entries of no known media type are dropped, the rest become clips, and two flags tell
 * whether files or folders may be missing.
 */
import type { MediaClip } from '../../../../shared/media.ts';
import { asText, isRecord, recordFromJson } from '../../../utils/looseValues.ts';
import { listedClip } from '../listedClip.ts';
import { basename, inferMediaType } from '../mediaPaths.ts';
import type { MediaListing } from '../sources/MediaSource.ts';

/**
 * Beyond this the clips are cut off and hasAllFiles turns false, while hasAllFolders stays as it
 * was.
 */
const MOST_CLIPS = 10_000;
/** An older desktop cuts its list off after so many files of any kind, and doesn't say so. */
const MOST_FROM_OLDER = 1200;

/** What another desktop lists of its pool; throws what it says in place of that. */
export function parsePoolListing(json: string, connection: { id: number; name: string }): MediaListing {
  const { success, clips, folders, error, ...told } = recordFromJson(json);
  if (success !== true || !Array.isArray(clips)) throw new Error(asText(error));
  const named = clips.filter((item) => isRecord(item) && inferMediaType(pathOf(item)) !== 'media');
  // The desktop's own word goes first. Without it the unfiltered count decides: 1199 entries are
  // whole, while 1200 may have been cut off and count as incomplete.
  const isWhole = typeof told.hasAllFiles === 'boolean' ? told.hasAllFiles : clips.length < MOST_FROM_OLDER;
  return {
    hasAllFiles: isWhole && named.length <= MOST_CLIPS,
    hasAllFolders: isWhole,
    clips: named.slice(0, MOST_CLIPS).map((item, index) => clipOf(item, index, connection)),
    folders: Array.isArray(folders) ? folders.filter((folder) => typeof folder === 'string') : [],
    unverifiedPaths: [],
  };
}

const pathOf = ({ path, filename }: Record<string, unknown>) => asText(path || filename);

function clipOf(item: Record<string, unknown>, index: number, connection: { id: number; name: string }): MediaClip {
  const path = pathOf(item);
  const { size, mediaId, virtualFolder } = item;
  const name = asText(item.name) || basename(path);
  // What is given here replaces listedClip's defaults, so an alias of the device wins over the
  // name.
  return listedClip(connection, path, index, {
    sourceType: 'media_server',
    source: 'media_server',
    name,
    alias: asText(item.alias) || name,
    ...(typeof size === 'number' && { size }),
    ...(typeof mediaId === 'string' && { mediaId }),
    virtualFolder: asText(virtualFolder),
  });
}
