import { join, sep } from 'node:path';
import type { Request } from 'express';
import type { LibraryChange, LibraryChangedEvent } from '../../../shared/mediaLibrary.ts';
import type { RecordRouteStatus } from '../../../shared/recordLibrary.ts';
import type { MediaCatalogService } from '../../services/catalog/MediaCatalogService.ts';
import { openMediaCacheSource } from '../../services/media/cacheSource.ts';
import { MediaPreviews } from '../../services/media/previews/MediaPreviews.ts';
import { recordLibraries } from '../../services/media/sources/recordLibrary.ts';
import { RecordMediaCache } from '../../services/mediaCache/RecordMediaCache.ts';
import { readable } from '../../services/recordLibrary/enteredSettings.ts';
import type { PlaylistService } from '../../services/rundown/PlaylistService.ts';
import { type PublicConnection, publicConnection } from '../../services/switchers/publicConnection.ts';
import type { SwitcherControlService } from '../../services/switchers/SwitcherControlService.ts';
import { sourceTypeOf } from '../../services/switchers/sourceTypes.ts';
import type {
  TricasterConnection,
  TricasterConnectionService,
} from '../../services/switchers/TricasterConnectionService.ts';
import { KnownInputs } from '../../services/switchers/tricaster/KnownInputs.ts';
import type { SocketHandler } from '../../socket/SocketHandler.ts';
import { messageOf, refusal } from '../../utils/errors.ts';
import { inside } from '../../utils/files/paths.ts';
import { leadingInteger } from '../../utils/looseValues.ts';
import { SerialQueue } from '../../utils/turns/SerialQueue.ts';

/**
 * What everything under `/api/tricaster-connections` shares: it owns what lasts longer than a request (caches, queues,
 * links to devices). Each concern is a module beside it that brings its routes.
 */
export class TricasterConnectionController {
  readonly knownInputs = new KnownInputs();
  readonly layoutQueues = new SerialQueue();
  readonly copies = new RecordMediaCache({ stream: openMediaCacheSource });
  readonly previews = new MediaPreviews(this.copies);

  constructor(
    readonly service: TricasterConnectionService,
    readonly switchers: SwitcherControlService,
    private readonly catalog: MediaCatalogService,
    private readonly rundowns: PlaylistService,
    private readonly hub: SocketHandler,
  ) {}

  /** The caller's own source, the one that the path names unless another is meant; its credentials are in it. */
  getOwnedConnection(request: Request, id: unknown = request.params.id): TricasterConnection {
    const connection = this.service.getConnection(leadingInteger(id));
    if (connection?.user_id !== request.user!.id) throw refusal('Media source not found', 404);
    return connection;
  }

  /** A source as pages see it: without its credentials; a record library tells which of its addresses is in use. */
  publicSettingsConnection(
    connection: Parameters<typeof publicConnection>[0],
  ): PublicConnection & { recordRoute?: RecordRouteStatus } {
    const shown = publicConnection(connection);
    const stored = sourceTypeOf(connection) === 'record_library' && this.service.getConnection(connection.id);
    if (!stored || !readable(stored)) return shown;
    return { ...shown, recordRoute: recordLibraries.routeStatus(stored) };
  }

  /** After a change nothing that was read through the old settings may be used any more. */
  async forgetConnection(former: TricasterConnection): Promise<void> {
    const { id } = former;
    this.knownInputs.forget(id);
    this.previews.forget(id);
    this.copies.stopOutdated(id, this.service.getConnection(id));
    this.switchers.closeConnection(id);
    await this.catalog.forgetSource(former).catch((error) => {
      console.warn(`[TricasterConnectionController] The files of ${former.name} are still listed:`, messageOf(error));
    });
    this.emitLibraryChanged(former.user_id, { action: 'connection', connectionId: id });
  }

  /** Whatever names the file is told its new place. */
  async tellMoved({ id, user_id: owner }: TricasterConnection, from: string, to: string): Promise<void> {
    if (await this.rundowns.followFile(owner, id, from, to)) this.tellRows(owner);
    this.emitLibraryChanged(owner, { action: 'move', connectionId: id, from, to });
  }

  /** A stick has another letter today, or a folder was moved: whatever names its files finds them there. */
  async followFolder({ id, user_id: owner, url }: TricasterConnection, folder: string): Promise<void> {
    // of a folder in the other one the files lie where they did
    if (url === folder || inside(url, folder) || inside(folder, url)) return;
    const [from, to] = [join(url, sep), join(folder, sep)];
    this.service.moveMediaFolder(id, from, to);
    if (await this.rundowns.followFolder(owner, id, from, to)) this.tellRows(owner);
  }

  /** A folder that was a source before has its rows back. */
  async adoptRows({ id, user_id: owner, url }: TricasterConnection): Promise<void> {
    if (await this.rundowns.adoptRows(owner, id, join(url, sep))) this.tellRows(owner);
  }

  private tellRows(owner: number): void {
    this.hub.emitToUser('playlist:update', this.rundowns.getUserPlaylist(owner), owner);
  }

  /** Open lists of media load again. */
  emitLibraryChanged(userId: number, change: LibraryChange): void {
    const event: LibraryChangedEvent = { ...change, timestamp: Date.now() };
    this.hub.emitToUser('libraryChanged', event, userId);
  }
}
