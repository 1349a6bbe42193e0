import type { Request, RequestHandler } from 'express';
import type { CatalogNews } from '../../../shared/mediaCatalog.ts';
import type { LibraryChange } from '../../../shared/mediaLibrary.ts';
import type { MediaCatalogService } from '../../services/catalog/MediaCatalogService.ts';
import type { MediaServerHostService } from '../../services/pool/MediaServerHostService.ts';
import { PoolLibrary } from '../../services/pool/PoolLibrary.ts';
import type { SocketHandler } from '../../socket/SocketHandler.ts';
import { refusal } from '../../utils/errors.ts';
import { asText } from '../../utils/looseValues.ts';

/** What everything under `/api/media-server` shares. Each concern is a module beside it that brings its routes. */
export class MediaServerController {
  readonly library: PoolLibrary;

  constructor(
    readonly mediaServerHostService: MediaServerHostService,
    private readonly socketHandler: SocketHandler | null = null,
    mediaCatalogService: MediaCatalogService | null = null,
  ) {
    this.library = new PoolLibrary(mediaServerHostService.tricasterConnectionService, mediaCatalogService);
  }

  /** Other desktops have no account here, only the pool's key. Nothing that they send is read before it is tested. */
  readonly requirePoolToken: RequestHandler = (request, _response, next) => {
    if (this.mediaServerHostService.isTokenValid(extractToken(request))) next();
    else throw refusal('Invalid or missing media server token', 401);
  };

  /** Open lists of the pool's owner load again. */
  emitLibraryChanged(change: LibraryChange | CatalogNews): void {
    const { userId } = this.mediaServerHostService.getOwnerContext();
    if (userId === null) return;
    this.socketHandler?.emitToUser('libraryChanged', { ...change, timestamp: Date.now() }, userId);
  }
}

function extractToken(request: Request): string {
  const [, bearer] = /^Bearer\s+(.+)$/i.exec(request.get('Authorization') ?? '') ?? [];
  const places = [request.query.token, request.get('X-Torva-Media-Server-Token'), bearer];
  return places.map((place) => asText(place).trim()).find(Boolean) ?? '';
}
