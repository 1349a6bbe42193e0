/*
 * Lists the shared pool, deletes a file from it and creates folders in it, for desktops that reach
 * it over the network. Each handler gets the pool from the host service first and leaves the disk
 * work to the helpers for pools and folders. Deleting and creating follow one order: check the
 * name, change the disk, then tell the pages. A failure on disk therefore throws before any event
 * goes out.
 */
import { lstat } from 'node:fs/promises';
import type { PoolListing } from '../../../shared/mediaServer.ts';
import { askFiles } from '../../services/media/fileCalls.ts';
import { normalizeCollectionPath } from '../../services/media/mediaNames.ts';
import { deleteFile, makeCollection } from '../../services/media/sources/folderFiles.ts';
import { insidePool } from '../../services/pool/insidePool.ts';
import { listPool } from '../../services/pool/listPool.ts';
import { makePool } from '../../services/pool/makePool.ts';
import { refusal, toldOf } from '../../utils/errors.ts';
import { statIfThere } from '../../utils/files/onDisk.ts';
import { asText } from '../../utils/looseValues.ts';
import { bodyOf } from '../answers.ts';
import { answeringFor } from './failures.ts';
import type { MediaServerController } from './MediaServerController.ts';

/** What other desktops do with the pool, apart from reading and bringing files. */
export function poolFileRoutes(mediaServer: MediaServerController) {
  const { mediaServerHostService: host, library } = mediaServer;
  return {
    listPoolMedia: answeringFor(
      'Pool list',
      () => 'Failed to list shared media pool',
      async (_request, response) => {
        const pool = host.getSharedPool();
        // The listing asks the library for the media id of a file by its path and size.
        const found = await listPool(pool, (path, size) => library.mediaIdOf(pool, path, size));
        const listing: PoolListing = { success: true, ...found };
        response.json(listing);
      },
    ),

    deletePoolMedia: answeringFor(
      'Pool delete filesystem',
      (error) => `Failed to delete media from shared pool: ${toldOf(error)}`,
      async (request, response) => {
        const pool = host.getSharedPool();
        const { path, filename } = bodyOf(request);
        // filename is used only when path is missing or empty.
        const named = asText(path || filename).trim();
        const file = await insidePool(pool, named);
        if (!file) throw refusal('Media path is outside the shared pool', 403);
        // lstat looks at a link itself and not at its target, so a link counts as found here and
        // deleteFile is what refuses it.
        const found = await askFiles(pool.root, () => statIfThere(file, lstat));
        if (!found) throw refusal('Media file not found', 404);
        await deleteFile(pool, file, 'The shared pool does not answer');
        // Follows the deletion, so a file that couldn't be deleted stays known to the library.
        library.forget(pool, file);
        mediaServer.emitLibraryChanged({ action: 'delete', connectionId: pool.connectionId, paths: [named] });
        response.json({ success: true, deletedFile: true, path: named });
      },
    ),

    createPoolFolder: answeringFor(
      'Collection create filesystem',
      (error) => `Failed to create collection: ${toldOf(error)}`,
      async (request, response) => {
        const pool = host.getSharedPool();
        // " Promo / 2024 " becomes "Promo/2024", while " / " becomes empty and is refused below.
        const folder = normalizeCollectionPath(asText(bodyOf(request).folder));
        if (!folder) throw refusal('Collection path is required');
        // The pool's folder comes first, because the collection is made below it.
        await makePool(pool);
        await makeCollection(pool, folder);
        mediaServer.emitLibraryChanged({ action: 'folderCreated', connectionId: pool.connectionId, folder });
        response.status(201).json({ success: true, folder });
      },
    ),
  };
}
