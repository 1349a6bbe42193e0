/*
 * Takes the files of an upload request, hands each to the media source behind the caller's
 * connection and enters it in the media library. The handler runs takeAll inside takeStaged, so
 * its work on the staged files ends before the answer goes out. takeAll checks connection and body
 * once, then calls take for one file after another with the same wish.
 */
import type { Request, Response } from 'express';
import type { MediaLibraryItem } from '../../../shared/mediaLibrary.ts';
import { readStaged, type StagedFile, takeStaged } from '../../middleware/uploads.ts';
import { contentsUnlessBusy } from '../../services/media/contents.ts';
import { normalizeTagsInput } from '../../services/media/library/values.ts';
import { buildStableMediaId } from '../../services/media/mediaId.ts';
import { normalizeCollectionPath } from '../../services/media/mediaNames.ts';
import { mediaSourceOf } from '../../services/media/sources/index.ts';
import type { TricasterConnection } from '../../services/switchers/TricasterConnectionService.ts';
import { refusal } from '../../utils/errors.ts';
import { asText } from '../../utils/looseValues.ts';
import { bodyOf } from '../answers.ts';
import { cancelledBy } from './cancelledBy.ts';
import { proxying } from './failures.ts';
import type { TricasterConnectionController } from './TricasterConnectionController.ts';

interface UploadWish {
  collection: string;
  tags: string[];
  signal: AbortSignal;
}

/** Media files that people bring into a source. */
export function uploadRoutes(sources: TricasterConnectionController) {
  const { service } = sources;

  // The library entry comes last, because it needs the path, name and id that place returns, and a
  // file that could not be placed must not get an entry.
  async function take(connection: TricasterConnection, file: StagedFile, wish: UploadWish): Promise<MediaLibraryItem> {
    const { originalname: name, size, path: staged } = file;
    // while others ask for lengths, pages ask for this one later
    const contents = await contentsUnlessBusy({ path: staged, input: staged, size, changedAt: new Date() }).catch(
      () => null,
    );
    const placed = await mediaSourceOf(connection).place(connection, {
      ...wish,
      name,
      size,
      // Passed as a function, so the staged file is not read for the source until the source calls
      // it.
      read: () => readStaged(file),
      mediaId: buildStableMediaId({ name, size }),
    });
    return service.upsertMediaLibraryItem(connection.user_id, null, connection.id, placed.path, {
      mediaId: placed.mediaId,
      name: placed.name,
      virtualFolder: wish.collection,
      tags: wish.tags,
      source: 'uploaded',
      size,
      mimeType: file.mimetype,
      duration: contents?.seconds ?? null,
    });
  }

  async function takeAll(request: Request, response: Response, files: StagedFile[]): Promise<MediaLibraryItem[]> {
    const connection = sources.getOwnedConnection(request);
    // The result is dropped: the call stands here for its check, which has to come before a file
    // is placed.
    mediaSourceOf(connection, 'This media source does not support uploads');
    if (files.length === 0) throw refusal('At least one media file is required');
    const { folder, virtualFolder, tags } = bodyOf(request);
    // A filled folder wins over virtualFolder; an empty one falls through to it.
    const wish = {
      collection: normalizeCollectionPath(asText(folder || virtualFolder)),
      tags: normalizeTagsInput(tags),
      signal: cancelledBy(response, 'Upload cancelled'),
    };
    const items: MediaLibraryItem[] = [];
    // One at a time, so the items keep the order of the files. A file that throws ends the loop,
    // and neither the event nor the answer with items follows.
    for (const file of files) items.push(await take(connection, file, wish));
    service.updateLastConnected(connection.id);
    const paths = items.map(({ path }) => path);
    // One event carries the paths of the whole request, so listeners do not hear of each file
    // separately.
    sources.emitLibraryChanged(connection.user_id, { action: 'upload', connectionId: connection.id, paths });
    return items;
  }

  return {
    uploadMedia: proxying('Failed to upload media', async (request, response) => {
      const items = await takeStaged(request, (files) => takeAll(request, response, files));
      response.status(201).json({ success: true, items });
    }),
  };
}
