/*
 * Receives files from another desktop, places them in the pool and registers them in the library.
 * The files are staged first; takeAll then reads the form's fields into one wish that holds for
 * the whole request, and take handles the files singly. One event at the end names all the new
 * paths.
 */
import { basename } from 'node:path';
import type { Request, Response } from 'express';
import type { PoolUploadResult } from '../../../shared/mediaServer.ts';
import { readStaged, type StagedFile, takeStaged } from '../../middleware/uploads.ts';
import { normalizeTagsInput } from '../../services/media/library/values.ts';
import { normalizeCollectionPath } from '../../services/media/mediaNames.ts';
import { placeFile } from '../../services/media/sources/folderFiles.ts';
import { nameBelow } from '../../services/media/sources/folderListing.ts';
import type { SharedPool } from '../../services/pool/MediaServerHostService.ts';
import { makePool } from '../../services/pool/makePool.ts';
import { refusal, toldOf } from '../../utils/errors.ts';
import { asText } from '../../utils/looseValues.ts';
import { bodyOf } from '../answers.ts';
import { cancelledBy } from '../tricaster/cancelledBy.ts';
import { answeringFor } from './failures.ts';
import type { MediaServerController } from './MediaServerController.ts';

/**
 * What one request wants for each of its files; the signal lets the placing stop when the upload
 * is cancelled.
 */
interface UploadWish {
  collection: string;
  tags: string[];
  mediaId: string;
  signal: AbortSignal;
}

/** Files that another desktop brings into the pool. */
export function poolUploadRoutes(mediaServer: MediaServerController) {
  const { mediaServerHostService: host, library } = mediaServer;

  async function take(pool: SharedPool, file: StagedFile, wish: UploadWish): Promise<PoolUploadResult['items'][0]> {
    const { originalname, size, mimetype: mimeType } = file;
    const path = await placeFile(pool, { ...wish, name: originalname, size, read: () => readStaged(file) });
    // The name is read back from the path because placing may change it: a second "Tor 青.mov" ends
    // up as "Tor 青-2.mov".
    const name = basename(path);
    const { collection: virtualFolder, tags, mediaId } = wish;
    const known = await library.register(pool, path, { name, size, mimeType, mediaId, virtualFolder, tags });
    // The answer gives the path relative to the pool, such as "Été/2024/x_.mov", and not where it
    // lies on this computer.
    return { path: nameBelow(pool.root, path), name, ...known };
  }

  async function takeAll(request: Request, response: Response, files: StagedFile[]): Promise<PoolUploadResult> {
    const pool = host.getSharedPool();
    if (files.length === 0) throw refusal('At least one media file is required');
    const body = bodyOf(request);
    // The answer repeats this trimmed text, "Été / 2024", while the files go to the normalized
    // collection, "Été/2024".
    const folder = asText(body.folder).trim();
    const tags = normalizeTagsInput(body.tags);
    const wish = {
      collection: normalizeCollectionPath(folder),
      tags,
      mediaId: asText(body.mediaId).trim().toLowerCase(),
      signal: cancelledBy(response, 'Upload cancelled'),
    };
    await makePool(pool);
    const items: PoolUploadResult['items'] = [];
    // One after another, so that the second of two equal names finds the first already in place
    // and gets a free one.
    for (const file of files) items.push(await take(pool, file, wish));
    const paths = items.map(({ path }) => path);
    mediaServer.emitLibraryChanged({ action: 'upload', connectionId: pool.connectionId, paths });
    return { success: true, folder, tags, items };
  }

  return {
    uploadPoolMedia: answeringFor(
      'Pool upload filesystem',
      (error) => `Failed to upload media to shared pool: ${toldOf(error)}`,
      async (request, response) => {
        const result = await takeStaged(request, (files) => takeAll(request, response, files));
        // Sent after takeStaged has finished and not from within its callback; the pool's tests
        // expect the staging folder to be empty once the answer arrives.
        response.status(201).json(result);
      },
    ),
  };
}
