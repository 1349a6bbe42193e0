/*
 * Answers the requests about an account's media library: listing and syncing it, changing the
 * entry of a file, deleting a file and creating a collection. Requests about one source first
 * fetch the connection that the account owns; then the media source behind it works on the files,
 * and the service keeps entries and folders. The source goes first, so when it throws, the library
 * still describes what was there before. Deletions and new collections are then announced to the
 * account, and moves are passed on through the controller.
 */
import { buildStableMediaId } from '../../services/media/mediaId.ts';
import { normalizeCollectionPath } from '../../services/media/mediaNames.ts';
import { mediaSourceOf } from '../../services/media/sources/index.ts';
import { sourceTypeOf } from '../../services/switchers/sourceTypes.ts';
import type { TricasterConnection } from '../../services/switchers/TricasterConnectionService.ts';
import { refusal } from '../../utils/errors.ts';
import { asText, isNothing } from '../../utils/looseValues.ts';
import { answerInSlices } from '../answerInSlices.ts';
import { bodyOf } from '../answers.ts';
import { proxying } from './failures.ts';
import { isTruthy } from './isTruthy.ts';
import { mediaPathIn } from './mediaPathIn.ts';
import type { TricasterConnectionController } from './TricasterConnectionController.ts';

/** What the account's library says of its media, and the files behind it. */
export function libraryRoutes(sources: TricasterConnectionController) {
  const { service } = sources;

  /** Gives a file the collection that was asked for; its entry goes with it. The path where it lies now. */
  async function moved(connection: TricasterConnection, path: string, collection: string): Promise<string> {
    const { id, user_id: owner } = connection;
    const known = service.getMediaLibraryItem(owner, null, id, path);
    // Stored collections may contain backslashes, while the one asked for is normalized: News\2024
    // counts as News/2024 and nothing is moved. A file without an entry never matches, so its move
    // is attempted.
    if (known?.virtualFolder.replaceAll('\\', '/') === collection) return path;
    // Not every source can move files. Without move, or when it gives nothing back, the path stays
    // as it is and the caller still writes the new collection into the entry.
    const placed = await mediaSourceOf(connection).move?.(connection, path, collection);
    if (!placed) return path;
    // copies of a file are known by the name that it came with
    const mediaId = known?.mediaId ?? buildStableMediaId({ path, size: placed.size });
    // The entry is carried to the new path before anything is written there, so its name and tags
    // come along. Writing to the new path first would start a second entry beside the old one.
    service.moveMediaLibraryItem(owner, null, id, path, placed.path);
    service.upsertMediaLibraryItem(owner, null, id, placed.path, { mediaId, size: placed.size });
    await sources.tellMoved(connection, path, placed.path);
    return placed.path;
  }

  return {
    mediaLibrary: proxying('Failed to fetch media library metadata', async (request, response) => {
      const { id: userId } = request.user!;
      const items = await service.listMediaLibraryItems(userId);
      const folders = service.buildVirtualFolderList(userId);
      await answerInSlices(response, 'items', items, { success: true, folders });
    }),

    syncMediaLibrary: proxying('Failed to sync media library structure', async (request, response) => {
      const { id: userId } = request.user!;
      const { items, folders: listed, connectionIds, replaceFolders, markMissing } = bodyOf(request);
      // The stored folders are left out of the counts, since the answer gets the list that is
      // built after the sync. The connections allowed here come from the account and not from the
      // request. An absent markMissing counts as yes, an absent replaceFolders doesn't.
      const { folders: _stored, ...counts } = await service.syncMediaLibraryStructure(userId, null, {
        items,
        folders: listed,
        syncedConnectionIds: connectionIds,
        allowedConnectionIds: service.getConnections(userId).map(({ id }) => id),
        replaceFolders: isTruthy(replaceFolders),
        markMissing: markMissing !== false,
      });
      const known = await service.listMediaLibraryItems(userId);
      const folders = service.buildVirtualFolderList(userId);
      await answerInSlices(response, 'items', known, { success: true, ...counts, folders });
    }),

    updateMediaMetadata: proxying('Failed to update media metadata', async (request, response) => {
      const connection = sources.getOwnedConnection(request);
      // what it says of its files is changed there
      if (sourceTypeOf(connection) === 'record_library') throw refusal('Record libraries are read-only', 403);
      // folder stands in only when virtualFolder is absent; a virtualFolder of null is kept as
      // null and folder is then not looked at.
      const { name, tags, source, folder, virtualFolder = folder } = bodyOf(request);
      const collection = isNothing(virtualFolder) ? undefined : normalizeCollectionPath(asText(virtualFolder));
      const named = mediaPathIn(bodyOf(request));
      // The move comes before the entry is written, because it decides the path: a name already
      // taken in the collection can turn clip.mp4 into clip-2.mp4.
      const path = collection === undefined ? named : await moved(connection, named, collection);
      // What the request leaves out is passed as undefined and keeps its stored value, so a
      // request with just a collection doesn't clear name or tags.
      const change = { name, tags, source, virtualFolder: collection };
      const item = service.upsertMediaLibraryItem(connection.user_id, null, connection.id, path, change);
      response.json({ success: true, item, folders: service.buildVirtualFolderList(connection.user_id) });
    }),

    deleteMedia: proxying('Failed to delete media', async (request, response) => {
      const connection = sources.getOwnedConnection(request);
      const path = mediaPathIn(bodyOf(request));
      const source = mediaSourceOf(connection, 'This media source does not support physical file deletion');
      // Just the boolean true counts here; 1 or the text "true" doesn't.
      const allowReferences = bodyOf(request).allowReferences === true;
      // A source may hide a file instead of deleting it. Its entry then stays, and the answer says
      // deletedFile false and hiddenFromLibrary true, without any deletedMetadata. The change is
      // announced in both cases.
      const isHidden = (await source.delete(connection, path, { allowReferences })) === 'hidden';
      const { id: connectionId, user_id: owner } = connection;
      const deletedMetadata = !isHidden && service.deleteMediaLibraryItem(owner, null, connectionId, path);
      sources.emitLibraryChanged(owner, { action: 'delete', connectionId, path });
      const gone = isHidden ? {} : { deletedMetadata };
      response.json({ success: true, ...gone, deletedFile: !isHidden, hiddenFromLibrary: isHidden });
    }),

    createMediaCollection: proxying('Failed to create collection', async (request, response) => {
      const connection = sources.getOwnedConnection(request);
      const folder = normalizeCollectionPath(asText(bodyOf(request).folder));
      if (!folder) throw refusal('Collection path is required');
      const source = mediaSourceOf(connection, 'This media source cannot create Collections');
      const collection = await source.createCollection(connection, folder);
      // A source that makes a collection of its own gives it back, and it goes into the answer as
      // it is. Otherwise the folder is remembered in the library, and the event and the answer
      // carry its path.
      if (collection) {
        sources.emitLibraryChanged(connection.user_id, { action: 'folderCreated', connectionId: connection.id });
        return void response.status(201).json({ success: true, collection });
      }
      service.upsertMediaLibraryFolder(connection.user_id, null, folder);
      sources.emitLibraryChanged(connection.user_id, { action: 'folderCreated', connectionId: connection.id, folder });
      response.status(201).json({ success: true, folder });
    }),
  };
}
