/*
 * Builds the routes for media sources and switchers below one root path, with a single
 * TricasterConnectionController shared by the handler groups. Order decides who gets in: the
 * desktop check comes first for the whole root, then the stream route with its own access check,
 * then the session check for everything registered after it. A new route that needs a session
 * therefore belongs below that check, and a fixed path above one with an id wherever both would
 * fit.
 */
import type { RequestHandler } from 'express';
import { connectionRoutes } from '../controllers/tricaster/connections.ts';
import { connectionTestRoutes } from '../controllers/tricaster/connectionTest.ts';
import { copyRoutes } from '../controllers/tricaster/copies.ts';
import { layoutRoutes } from '../controllers/tricaster/layouts.ts';
import { libraryRoutes } from '../controllers/tricaster/library.ts';
import { mediaRoutes } from '../controllers/tricaster/media.ts';
import { previewRoutes } from '../controllers/tricaster/previews.ts';
import { publishingRoutes } from '../controllers/tricaster/publishing.ts';
import { recordLibraryRoutes } from '../controllers/tricaster/recordLibraries.ts';
import { streamRoutes } from '../controllers/tricaster/stream.ts';
import { streamingRoutes } from '../controllers/tricaster/streaming.ts';
import { switcherRoutes } from '../controllers/tricaster/switchers.ts';
import { TricasterConnectionController } from '../controllers/tricaster/TricasterConnectionController.ts';
import { transferRoutes } from '../controllers/tricaster/transfers.ts';
import { uploadRoutes } from '../controllers/tricaster/uploads.ts';
import { requireDesktopMediaConnections } from '../middleware/AuthMiddleware.ts';
import { mediaUpload } from '../middleware/uploads.ts';
import { TriCasterStreamingService } from '../services/switchers/TriCasterStreamingService.ts';
import type { ServerContext } from './context.ts';

const ROOT = '/api/tricaster-connections';

/** Media sources and switchers. Fixed paths stand before those that begin with a source's id. */
export function registerTricasterRoutes({ app, auth, container, hub }: ServerContext): void {
  const sources = new TricasterConnectionController(
    container.resolve('tricasterConnectionService'),
    container.resolve('switcherControlService'),
    container.resolve('mediaCatalogService'),
    container.resolve('playlistService'),
    hub,
  );
  // The factory returns the controller made above, so whoever resolves mediaSources works with the
  // same instance as these routes.
  container.register('mediaSources', () => sources);
  const connections = connectionRoutes(sources);
  const { test } = connectionTestRoutes(sources);
  const switchers = switcherRoutes(sources);
  const layouts = layoutRoutes(sources);
  const media = mediaRoutes(sources);
  const previews = previewRoutes(sources);
  const library = libraryRoutes(sources);
  const copies = copyRoutes(sources);
  const { publishPlaylistMedia } = publishingRoutes(sources);
  const { transferRecordMedia } = transferRoutes(sources);
  const { uploadMedia } = uploadRoutes(sources);
  const records = recordLibraryRoutes(sources);
  const { streamMedia } = streamRoutes(sources);
  const streaming = streamingRoutes(sources, new TriCasterStreamingService());
  const configurations = `${ROOT}/:id/streaming-configurations`;
  // Outputs and the engine have no session, but a render token.
  app.use(ROOT, requireDesktopMediaConnections);
  // Has to stay above the session check: a stream request is dealt with here, while one that
  // brings only a token would be turned away below.
  app.get(`${ROOT}/:id/stream`, auth.requireMediaStreamAccess, streamMedia);
  // Covers everything registered under the root from here on, which is why the routes below name
  // no session check of their own.
  app.use(ROOT, auth.requireAuth());

  app.get(ROOT, connections.list);
  app.post(ROOT, connections.create);
  app.post(`${ROOT}/record-certificate`, records.inspectRecordCertificate);
  app.get(`${ROOT}/media`, media.allMedia);
  app.get(`${ROOT}/media-library`, library.mediaLibrary);
  app.post(`${ROOT}/media-library/sync`, library.syncMediaLibrary);
  app.post(`${ROOT}/media-library/publish-playlist`, publishPlaylistMedia);
  app.get(`${ROOT}/record-cache`, copies.recordCacheSettings);
  // Must stand before PUT /:id, which would otherwise take "record-cache" for an id. Reading and
  // changing share a handler, so only the method tells them apart.
  app.put(`${ROOT}/record-cache`, copies.recordCacheSettings);
  app.get(`${ROOT}/media-cache/sync`, copies.playlistSyncStatus);
  app.post(`${ROOT}/media-cache/sync`, copies.syncPlaylist);
  app.put(`${ROOT}/:id`, connections.update);
  app.delete(`${ROOT}/:id`, connections.delete);
  app.get(`${ROOT}/:id/test`, test);
  app.put(`${ROOT}/:id/record-route-lock`, records.recordRouteLock);
  app.get(`${ROOT}/:id/media`, media.media);
  app.post(`${ROOT}/:id/duration`, media.mediaDuration);
  app.get(`${ROOT}/:id/fault`, media.fileFault);
  app.get(`${ROOT}/:id/waveform`, previews.mediaWaveform);
  app.get(`${ROOT}/:id/icon`, previews.icon);
  app.patch(`${ROOT}/:id/media-library`, library.updateMediaMetadata);
  app.delete(`${ROOT}/:id/media-library`, library.deleteMedia);
  app.post(`${ROOT}/:id/media-library/collections`, library.createMediaCollection);
  // The session check has run by now, so mediaUpload takes in no file for a caller without one.
  app.post(`${ROOT}/:id/media-library/upload`, mediaUpload, uploadMedia);
  app.post(`${ROOT}/:id/media-library/transfer`, transferRecordMedia);
  // The same handler as the route above, reached by a second address.
  app.post(`${ROOT}/:id/record-library/transfer`, transferRecordMedia);
  app.get(`${ROOT}/:id/record-cache`, copies.recordMediaStatus);
  app.post(`${ROOT}/:id/record-cache`, copies.prepareRecordMedia);
  app.get(`${ROOT}/:id/local-cache`, copies.localMediaCacheStatus);
  app.get(`${ROOT}/:id/record-library/metadata`, records.recordMetadata);
  app.patch(`${ROOT}/:id/record-library/metadata`, records.changeRecordTags);
  app.get(`${ROOT}/:id/record-library/collections`, records.recordCollections);
  app.post(`${ROOT}/:id/record-library/collections`, records.addToRecordCollection);
  // refuseTrigger is a const declared further down; it can be used here as long as this function
  // is called after the module has been loaded.
  app.post(`${ROOT}/:id/trigger`, refuseTrigger);
  app.get(configurations, streaming.list);
  app.post(configurations, streaming.save);
  app.get(`${configurations}/:configId`, streaming.one);
  // save serves both creating and changing: POST comes without a configId, PUT with one.
  app.put(`${configurations}/:configId`, streaming.save);
  // The handler is the one that answers GET on this path, so the method alone tells it that the
  // configuration is to be deleted.
  app.delete(`${configurations}/:configId`, streaming.one);
  app.post(`${ROOT}/:id/streaming-preset/select`, streaming.selectPreset);
  app.post(`${ROOT}/:id/streaming-active`, streaming.setActive);
  app.get(`${ROOT}/:id/switcher-capabilities`, switchers.switcherCapabilities);
  app.post(`${ROOT}/:id/switcher-route`, switchers.routeSwitcherInput);
  app.post(`${ROOT}/:id/visual-layout`, layouts.executeVisualLayout);
  app.get(`${ROOT}/:id/pip-state-thumbnail`, layouts.pipStateThumbnail);
}

/** Older pages asked the server to start a clip on a TriCaster's own player. */
const refuseTrigger: RequestHandler = (_request, response) => {
  // 410 says that the address is gone for good, unlike 404, and the code lets a page recognise
  // this answer without comparing its text.
  response.status(410).json({
    success: false,
    code: 'TRICASTER_DIRECT_BROWSER_ONLY',
    error: 'TriCaster playback is sent directly from the browser using LivePanel shortcuts.',
  });
};
