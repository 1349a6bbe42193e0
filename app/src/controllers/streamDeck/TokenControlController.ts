import type { Request, RequestHandler, Response } from 'express';
import type { PlaylistItem } from '../../../shared/rundown.ts';
import { PLAYLIST_NOT_FOUND } from '../../services/rundown/names.ts';
import type { PlaylistService } from '../../services/rundown/PlaylistService.ts';
import type { SocketHandler } from '../../socket/SocketHandler.ts';
import { messageOf, ServiceError } from '../../utils/errors.ts';
import { asText, leadingIntegerOrHex } from '../../utils/looseValues.ts';

/** Lets outside systems see an account's rundowns and tell its controller to load or play them. */
export class TokenControlController {
  constructor(
    private readonly rundowns: PlaylistService,
    private readonly hub: SocketHandler,
  ) {}

  readonly playlists = answering((request, response) => {
    const playlists = this.rundowns.getUserPlaylists(request.streamDeckUser!.id);
    response.json({
      status: 'ok',
      playlists: playlists.map(({ description, ...rundown }) => ({ ...rundown, description: description ?? '' })),
    });
  });

  readonly values = answering((request, response) => {
    const playlistId = numberOf('playlistId', request.query.playlistId);
    const values = this.rows(request, playlistId).map(valueEntry);
    response.json({ status: 'ok', playlistId, values });
  });

  readonly loadPlaylist = answering((request, response) => {
    const playlistId = numberOf('playlistId', request.body?.playlistId);
    const items = this.rows(request, playlistId);
    this.hub.emitToUser('torvaconnect:load-playlist', { playlistId, items }, request.streamDeckUser!.id);
    const message = 'Playlist load command sent to Torva';
    response.json({ status: 'ok', message, playlistId, itemCount: items.length });
  });

  readonly play = answering((request, response) => {
    const itemId = numberOf('itemId', request.body?.itemId);
    const item = this.rundowns.getItemById(request.streamDeckUser!.id, itemId);
    if (!item) throw new ServiceError('Item not found', { statusCode: 404 });
    this.hub.emitToUser('torvaconnect:play-item', { itemId }, request.streamDeckUser!.id);
    response.json({ status: 'ok', message: 'Play command sent to Torva', itemId, template: item.template });
  });

  private rows(request: Request, playlistId: number): PlaylistItem[] {
    try {
      return this.rundowns.getPlaylistById(request.streamDeckUser!.id, playlistId);
    } catch (error) {
      if (messageOf(error) !== PLAYLIST_NOT_FOUND) throw error;
      throw new ServiceError('Playlist not found', { statusCode: 404 });
    }
  }
}

function numberOf(name: string, value: unknown): number {
  const number = leadingIntegerOrHex(value);
  if (!number) throw new ServiceError(`${name} required`, { statusCode: 400 });
  return number;
}

function valueEntry({ id, template, data }: PlaylistItem) {
  const label = asText(template).split('/').at(-1)!.replace('.html', '') || 'Unknown';
  return { id, label, template, preview: typeof data === 'string' && data ? JSON.parse(data) : (data ?? {}) };
}

function answering(handle: (request: Request, response: Response) => void): RequestHandler {
  return (request, response) => {
    try {
      handle(request, response);
    } catch (error) {
      const status = (error instanceof ServiceError && error.statusCode) || 500;
      response.status(status).json({ status: 'error', error: messageOf(error) });
    }
  };
}
