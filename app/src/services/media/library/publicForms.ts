/*
 * Turns stored library rows into the objects that the rest of the app gets, renaming columns and
 * filling gaps so that readers meet fewer nulls.
 */
import type { MediaLibraryFolder, MediaLibraryItem } from '../../../../shared/mediaLibrary.ts';
import type { StoredFolder, StoredMedia } from '../../../repositories/media/MediaLibraryRepository.ts';
import { asText, parseJson } from '../../../utils/looseValues.ts';
import { buildStableMediaId } from '../mediaId.ts';
import { fileNameOf, listOf } from './values.ts';

/**
 * Missing texts become empty strings, while size and duration pass through unchanged, so an
 * unknown size is not shown as 0. An item stored without a media id gets one derived from path,
 * name and size.
 */
export function publicMediaLibraryItem(row: StoredMedia): MediaLibraryItem {
  const { path, size } = row;
  // An empty name counts as missing too, and the name found here also enters the derived id.
  const name = row.name || fileNameOf(path);
  return {
    id: row.id,
    mediaId: row.media_id || buildStableMediaId({ path, name, size }),
    teamId: row.team_id,
    userId: row.user_id,
    connectionId: row.connection_id,
    sourceType: row.source_type ?? '',
    path,
    name,
    virtualFolder: row.virtual_folder ?? '',
    tags: listOf(parseJson(row.tags, [])).map(asText),
    source: row.source || 'discovered',
    size,
    mimeType: row.mime_type ?? '',
    duration: row.duration,
    createdAt: row.created_at,
    updatedAt: row.updated_at,
    uploadedAt: row.uploaded_at,
  };
}

export const publicMediaLibraryFolder = (row: StoredFolder): MediaLibraryFolder => ({
  id: row.id,
  teamId: row.team_id,
  userId: row.user_id,
  name: row.name,
  createdAt: row.created_at,
  updatedAt: row.updated_at,
});
