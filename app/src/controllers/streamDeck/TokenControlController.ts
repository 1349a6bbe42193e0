/*
 * Lists rundowns and their row values, and passes load and play commands to an account's
 * controller. The handlers read streamDeckUser without testing it, so the token check has to run
 * before them. Ids are parsed first, then looked up for that account, and only then is a command
 * sent; a request that fails on the way sends none.
 */
import type { Request } from 'express';
import type { PlaylistItem } from '../../../shared/rundown.ts';
import type { OpenRundownService } from '../../services/rundown/OpenRundownService.ts';
import type { PlaylistService } from '../../services/rundown/PlaylistService.ts';
import type { SocketHandler } from '../../socket/SocketHandler.ts';
import { refusal } from '../../utils/errors.ts';
import { asText, leadingIntegerOrHex, recordFromJson } from '../../utils/looseValues.ts';
import { answering } from '../answers.ts';

/** Lets outside systems see an account's rundowns and tell its controller to load or play them. */
export class TokenControlController {
  constructor(
    private readonly rundowns: PlaylistService,
    private readonly openRundowns: OpenRundownService,
    private readonly hub: SocketHandler,
  ) {}

  readonly playlists = answering('error', (request, response) => {
    const playlists = this.rundowns.getUserPlaylists(request.streamDeckUser!.id);
    // A description of null or undefined is answered as empty text, so that field is always
    // present.
    response.json({
      status: 'ok',
      playlists: playlists.map(({ description, ...rundown }) => ({ ...rundown, description: description ?? '' })),
    });
  });

  readonly values = answering('error', (request, response) => {
    const playlistId = numberOf('playlistId', request.query.playlistId);
    const values = this.rows(request, playlistId).map(valueEntry);
    response.json({ status: 'ok', playlistId, values });
  });

  readonly loadPlaylist = answering('error', async (request, response) => {
    const playlistId = numberOf('playlistId', request.body?.playlistId);
    const items = this.rows(request, playlistId);
    // The rows travel with the command, so the receiver gets them as they were at this moment. It
    // is awaited, so a command that fails is not answered with ok.
    await this.hub.command('torvaconnect:load-playlist', { playlistId, items }, request.streamDeckUser!.id);
    const message = 'Playlist load command sent to Torva';
    response.json({ status: 'ok', message, playlistId, itemCount: items.length });
  });

  readonly play = answering('error', async (request, response) => {
    const itemId = numberOf('itemId', request.body?.itemId);
    const item = this.rundowns.getItemById(request.streamDeckUser!.id, itemId);
    // Looked up with the account's id and refused before the command, so an unknown item never
    // reaches the controller.
    if (!item) throw refusal('Item not found', 404);
    await this.hub.command('torvaconnect:play-item', { itemId }, request.streamDeckUser!.id);
    response.json({ status: 'ok', message: 'Play command sent to Torva', itemId, template: item.template });
  });

  private rows(request: Request, playlistId: number): PlaylistItem[] {
    const userId = request.streamDeckUser!.id;
    // An open rundown is read from the desk, where rows may be newer than in the saved one.
    if (this.openRundowns.isOnDesk(userId, playlistId)) return this.rundowns.getUserPlaylist(userId);
    return this.rundowns.getPlaylistById(userId, this.rundowns.targetToRead(userId, playlistId));
  }
}

function numberOf(name: string, value: unknown): number {
  const number = leadingIntegerOrHex(value);
  // Zero and NaN are both falsy, so an absent, unreadable or zero id gets the same refusal.
  if (!number) throw refusal(`${name} required`);
  return number;
}

function valueEntry({ id, template, data }: PlaylistItem) {
  // The last part of the path without .html: "news/lower.html" gives "lower". A path that ends in
  // a slash, such as "news/", leaves empty text and becomes "Unknown". Splitting yields at least
  // one part, so at(-1) is defined.
  const label = asText(template).split('/').at(-1)!.replace('.html', '') || 'Unknown';
  return { id, label, template, preview: recordFromJson(data) };
}
