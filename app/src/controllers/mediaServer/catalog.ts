/*
 * Builds the Express handlers that let the pages of a desktop search the media catalog, fetch
 * thumbnails and figures, start indexing, take in a snapshot and edit an item. The handlers hold
 * no state: they read the request, ask the catalog service with the account's id, and turn an
 * empty result into a refusal. Errors they throw go through answeringFor, which passes refusals on
 * and words the rest. Thumbnails and pool scans first go through the ownership check, and the two
 * handlers that change catalog data announce it once the service has succeeded.
 */
import type { Request } from 'express';
import type {
  CatalogChangeAnswer,
  CatalogScanAnswer,
  MediaCatalogStatsAnswer,
  SnapshotAnswer,
} from '../../../shared/mediaCatalog.ts';
import { callerOf, isLocalOperator } from '../../middleware/localOperator.ts';
import type { MediaCatalogService } from '../../services/catalog/MediaCatalogService.ts';
import { isCatalogSource, OWN_POOL, sourceKeyForConnection } from '../../services/catalog/sourceKey.ts';
import { isRefusal, messageOf, refusal } from '../../utils/errors.ts';
import { asText } from '../../utils/looseValues.ts';
import { answeringFor } from './failures.ts';
import type { MediaServerController } from './MediaServerController.ts';

/** The files of every source in one list, for the pages of this desktop. */
export function catalogRoutes(mediaServer: MediaServerController, catalogService: MediaCatalogService) {
  const host = mediaServer.mediaServerHostService;

  /** The source that a list is about, as the catalog knows it. */
  function sourceKeyIn({ query, user }: Request): string {
    const connectionId = asText(query.connectionId);
    if (!connectionId) throw refusal('Select a media source before loading the catalog');
    const connections = host.tricasterConnectionService.getConnections(user!.id);
    // Ids are compared as text because the query delivers text: "7" finds connection 7, "07" finds
    // nothing. The search covers just the connections listed for this account, so an id from
    // outside that list gets the same 404 as one that doesn't exist.
    const connection = connections.find(({ id }) => String(id) === connectionId);
    if (!connection) throw refusal('Media source not found', 404);
    if (!isCatalogSource(connection)) throw refusal('This connection cannot provide Media Library files');
    return sourceKeyForConnection(connection, user!.id);
  }

  /** What reads the pool makes its caller the owner. From elsewhere only who is that already may do it. */
  function requirePoolOwner(request: Request): void {
    if (isLocalOperator(callerOf(request)) || host.getOwnerContext().userId === request.user!.id) return;
    throw refusal('Only the owner of this computer’s pool can do this from another one', 403);
  }

  return {
    catalog: answeringFor(
      'Catalog',
      () => 'Failed to load Media Library',
      async (request, response) => {
        const {
          q: query,
          type,
          sort,
          folder,
          favorite,
          directFolderOnly,
          limit,
          offset,
          sharedOnly,
          ownOnly,
        } = request.query;
        const ownKey = ownOnly === 'true' ? OWN_POOL : undefined;
        // sharedOnly wins over ownOnly, and a connectionId is required only with it. For example,
        // ownOnly=true alone gives OWN_POOL, both flags with connectionId=7 give the key of
        // connection 7, and neither leaves the key undefined. Just the exact text "true" counts,
        // so "1" selects no source here.
        const sourceKey = sharedOnly === 'true' ? sourceKeyIn(request) : ownKey;
        // Query values go on as Express parsed them, so a limit arrives as "50" and not as a
        // number; reading and bounding them is left to the service.
        const page = await catalogService.list({
          userId: request.user!.id,
          query,
          type,
          sort,
          folder,
          favorite,
          directFolderOnly,
          limit,
          offset,
          sharedOnly,
          sourceKey,
        });
        // Should the page be a string, send() passes it on unchanged, where json() would encode it
        // a second time. The type is set because send() labels strings as HTML by default.
        response.type('json').send(page);
      },
    ),

    catalogThumbnail: answeringFor(
      'Thumbnail',
      () => 'Failed to generate media thumbnail',
      async (request, response) => {
        // Comes before the service is asked, since a refusal after the read would come too late to
        // keep the owner as it was.
        requirePoolOwner(request);
        const path = await catalogService.getThumbnailPath(request.params.id, request.user!.id);
        if (!path) throw refusal('Media thumbnail is unavailable', 404);
        response.set('Cache-Control', 'private, max-age=86400').type('image/jpeg');
        // Express treats paths with a dot-named part as not found unless dotfiles are allowed, and
        // cacheControl: false leaves the header set above to stand. The handler has returned by
        // the time the callback runs, so answeringFor can't see a failed delivery and it is
        // answered here.
        response.sendFile(path, { cacheControl: false, dotfiles: 'allow' }, (error) => {
          // The callback also runs on success, without an error. Once headers are out, the status
          // can't be changed any more.
          if (!error || response.headersSent) return;
          console.error('[MediaServerController] Thumbnail response failed:', messageOf(error));
          response.status(500).json({ error: 'Failed to deliver media thumbnail' });
        });
      },
    ),

    catalogStats: answeringFor(
      'Catalog statistics',
      () => 'Failed to load Media Library statistics',
      async (request, response) => {
        const stats = await catalogService.stats(request.user!.id);
        response.json({ success: true, ...stats } satisfies MediaCatalogStatsAnswer);
      },
    ),

    syncCatalog: answeringFor(
      'Catalog sync',
      () => 'Failed to start Media Library indexing',
      (request, response) => {
        requirePoolOwner(request);
        // Nothing is awaited: the answer tells whether the scan was accepted, not how it ended.
        const answer: CatalogScanAnswer = { success: true, ...catalogService.scanPool(request.user!.id) };
        response.status(answer.accepted ? 202 : 200).json(answer);
      },
    ),

    syncConnectionCatalog: answeringFor(
      'Shared catalog sync',
      () => 'Failed to sync shared media source',
      async (request, response) => {
        const snapshot = Array.isArray(request.body) ? request.body : [];
        const synced = await catalogService.syncSnapshot(request.user!.id, snapshot).catch((error) => {
          // Turning other failures into refusals gives the caller their own message in place of
          // the general sentence, and answeringFor doesn't log refusals.
          throw isRefusal(error) ? error : refusal(messageOf(error));
        });
        mediaServer.emitLibraryChanged({ action: 'sharedCatalogSynced', sourceKey: synced.sourceKey });
        response.json({ success: true, ...synced } satisfies SnapshotAnswer);
      },
    ),

    updateCatalogItem: answeringFor(
      'Catalog item',
      () => 'Failed to update Media Library item',
      async (request, response) => {
        const item = await catalogService.updateMetadata(request.params.id, request.user!.id, null, request.body);
        if (!item) throw refusal('Media item not found', 404);
        mediaServer.emitLibraryChanged({ action: 'catalogItemUpdated', mediaId: item.media_id });
        response.json({ success: true, item } satisfies CatalogChangeAnswer);
      },
    ),
  };
}
