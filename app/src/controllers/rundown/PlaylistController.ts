/*
 * Turns requests about rundown rows into service calls and tells the account's pages what came of
 * them. The changes built with pushed share one sequence: resolve the account, settle which
 * rundown is meant, change it, emit, answer. The update of one row and the import have sequences
 * of their own. Two things can redirect a request: the turn header, which may lead to a rundown
 * shown earlier, and an id that stands on the desk, which is turned into the working rundown. An
 * undefined rundown id means the working one throughout.
 */
import type { Request, RequestHandler } from 'express';
import type { NewsSuitePalette } from '../../../shared/newsSuitePalette.ts';
import { type PlaylistItem, TURN_HEADER } from '../../../shared/rundown.ts';
import type { AuthMiddleware } from '../../middleware/AuthMiddleware.ts';
import type { OpenRundownService } from '../../services/rundown/OpenRundownService.ts';
import type { PlaylistService } from '../../services/rundown/PlaylistService.ts';
import type { ProjectService } from '../../services/rundown/ProjectService.ts';
import type { RundownReader } from '../../services/rundown/RundownReader.ts';
import type { SocketHandler } from '../../socket/SocketHandler.ts';
import { refusal } from '../../utils/errors.ts';
import { leadingInteger, leadingNumber, percentDecoded } from '../../utils/looseValues.ts';
import { answering, type Body, bodyOf, refusing } from '../answers.ts';
import { groupOf, needFilled, needList, needPresent, rundownIdOf, rundownIdOfOrder } from './requests.ts';

/**
 * The playlist is required because pushed emits it; any other key a change returns only reaches
 * the caller, spread into the answer.
 */
type Change = (userId: number, body: Body) => { playlist: PlaylistItem[]; [key: string]: unknown };

/** The rundown over HTTP. What changes it is pushed to all of the account's pages, except the update of one row. */
export class PlaylistController {
  constructor(
    private readonly playlistService: PlaylistService,
    private readonly authMiddleware: AuthMiddleware,
    private readonly socketHandler: SocketHandler,
    private readonly projectService: ProjectService,
    private readonly openRundowns: OpenRundownService,
    private readonly publishNewsSuitePalette: (colours: NewsSuitePalette, userId: number) => void,
    private readonly reader?: RundownReader,
  ) {}

  readonly get = answering('message', async (request, response) => {
    const userId = this.authMiddleware.getUserId(request);
    // An id on the desk becomes null here, so the working rows are read instead of the saved
    // rundown of that id.
    const { playlistId } = this.aimed(request.query, userId);
    const rundown = this.playlistService.targetToRead(userId, rundownIdOf(playlistId));
    // What the reader returns is written out as it is; response.json would encode it a second
    // time. Without a reader the rows are encoded here.
    if (this.reader) response.type('json').end(await this.reader.read(userId, 'rundown', rundown));
    else response.json(this.playlistService.getPlaylistById(userId, rundown));
  });

  /**
   * The wrapper is called while the fields are being initialised. That works because pushed is a
   * prototype method and the services are touched only once a request arrives.
   */
  readonly add = this.pushed((userId, body) =>
    this.playlistService.addItem(userId, body, rundownIdOf(body.playlistId)),
  );

  readonly addReferenceBucket = this.pushed((userId, body) =>
    this.playlistService.addReferenceBucket(userId, body.rows, rundownIdOf(body.playlistId)),
  );

  readonly update = refusing('message', (request, response) => {
    const userId = this.authMiddleware.getUserId(request);
    const body = this.aimed(bodyOf(request), userId);
    needPresent('missing id', body.id);
    // The rundown of a late page takes precedence over the id in the body. If both are undefined,
    // the working rundown is updated, and the steps below that test for no rundown apply.
    const rundown = this.rundownOfLate(request, userId) ?? rundownIdOf(body.playlistId);
    // Asked before updateItem, while the service still holds the row as it was. For a rundown
    // named by id there is nothing to tell.
    const texts = rundown ? {} : this.openRundowns.unseenTexts(userId, body);
    const playlist = this.playlistService.updateItem(userId, body.id, body, rundown);
    if (!rundown) this.openRundowns.changed(userId);
    const id = Number(body.id);
    if (Object.keys(texts).length) this.socketHandler.emitToUser('playlist:typed-over', { id, texts }, userId);
    const filename = savedRundownOf(request);
    // The full rows are not emitted here. The news of a changed row goes out only for the working
    // rundown, and only if the request carries neither a saved rundown's name nor a turn.
    if (!rundown && !filename && !request.get(TURN_HEADER)) this.socketHandler.rowNews.soon(userId);
    // Uses the rows that updateItem returned, so the saved rundown includes this change. A name
    // sent along with another rundown's id is ignored, otherwise those rows would be saved under
    // the wrong name.
    if (filename && !rundown) this.projectService.savePlaylist(userId, filename, playlist);
    response.json({ status: 'ok', playlist });
  });

  readonly delete = this.pushed((userId, body) => {
    needPresent('missing id', body.id);
    return { playlist: this.playlistService.deleteItem(userId, body.id, rundownIdOf(body.playlistId)) };
  });

  readonly pool = this.pushed((userId, { draggedId, targetId, playlistId }) => {
    needPresent('missing draggedId or targetId', draggedId, targetId);
    return this.playlistService.createOrJoinPool(userId, draggedId, targetId, rundownIdOf(playlistId));
  });

  readonly couple = this.pushed((userId, { itemIds, bucketId, playlistId }) => {
    const ids = needList('missing itemIds or bucketId', itemIds);
    const group = groupOf(bucketId, 'missing itemIds or bucketId');
    const rundown = rundownIdOf(playlistId);
    return { bucketId, playlist: this.playlistService.coupleItems(userId, ids, group, rundown) };
  });

  readonly uncouple = this.pushed((userId, { bucketId, itemIds, playlistId }) => {
    const group = groupOf(bucketId);
    const rundown = rundownIdOf(playlistId);
    // Absent itemIds stay undefined, which the service receives as no list and the answer shows as
    // null. A null that was sent is refused, since it is not an array, and so is an empty list on
    // the next line.
    const ids = itemIds === undefined ? undefined : needList('itemIds must be a non-empty array', itemIds);
    if (ids?.length === 0) throw refusal('itemIds must be a non-empty array');
    const playlist = this.playlistService.uncoupleItems(userId, group, rundown, ids);
    return { bucketId, itemIds: ids ?? null, playlist };
  });

  readonly setBucketDuration = this.pushed((userId, { bucketId, duration, playlistId }) => {
    const group = groupOf(bucketId, 'missing bucketId or duration');
    needPresent('missing bucketId or duration', duration);
    const rundown = rundownIdOf(playlistId);
    // The parsed number is both stored and answered, so the caller sees what was understood and
    // not what it sent.
    const seconds = leadingNumber(duration);
    const playlist = this.playlistService.updateBucketDuration(userId, group, seconds, rundown);
    return { bucketId, duration: seconds, playlist };
  });

  readonly setBucketMeta = this.pushed((userId, { bucketId, name, collapsed, playlistId }) => {
    const group = groupOf(bucketId);
    if (name === undefined && collapsed === undefined) throw refusal('missing name or collapsed');
    const rundown = rundownIdOf(playlistId);
    // Holds just the keys that were sent: a body with collapsed false and no name gives {
    // collapsed: false }. An explicit null counts as sent, because the tests are for undefined.
    const meta = { ...(name !== undefined && { name }), ...(collapsed !== undefined && { collapsed }) };
    const playlist = this.playlistService.updateBucketMeta(userId, group, meta, rundown);
    return { bucketId, ...meta, playlist };
  });

  readonly reorder = this.pushed((userId, { order, playlistId }) => {
    const ids = needList('missing order array', order);
    return { playlist: this.playlistService.reorderPlaylist(userId, ids, rundownIdOfOrder(playlistId)) };
  });

  readonly duplicate = this.pushed((userId, body) => {
    const { sourceId, insertAfterId, insertBeforeId, sourceSnapshot } = body;
    needPresent('missing sourceId', sourceId);
    const rundown = rundownIdOf(body.playlistId);
    return this.playlistService.duplicateItem(userId, sourceId, insertAfterId, rundown, insertBeforeId, sourceSnapshot);
  });

  readonly import = refusing('message', (request, response) => {
    const userId = this.authMiddleware.getUserId(request);
    console.log(`[PlaylistImport] userId=${userId} ${loggedCaller(request)}`);
    const { playlist: rows, newsSuitePalette } = bodyOf(request);
    // An empty array is truthy and passes, so an import may consist of no rows.
    needFilled('missing playlist array', rows);
    // Taken before the import to compare with the turn after it: pages are told of another open
    // rundown only if the import changed the turn.
    const { turn } = this.openRundowns.desk(userId);
    const playlist = this.openRundowns.import(userId, rows, newsSuitePalette, savedRundownOf(request));
    const open = this.openRundowns.desk(userId);
    if (open.turn !== turn) this.socketHandler.emitToUser('playlist:open', open, userId);
    this.socketHandler.emitToUser('playlist:update', playlist, userId);
    this.publishNewsSuitePalette(this.playlistService.getWorkingPalette(userId), userId);
    response.json({ status: 'ok', playlist });
  });

  /** The rundown reaches every page of the account before the request is answered. */
  private pushed(change: Change): RequestHandler {
    return refusing('message', (request, response) => {
      const userId = this.authMiddleware.getUserId(request);
      const late = this.rundownOfLate(request, userId);
      const body = this.aimed(bodyOf(request), userId);
      // The late id is written over the body's own, so a change needs no knowledge of it. If a
      // page still shows rundown 7, a playlistId of null becomes 7, and rundownIdOf in the change
      // reads 7.
      const result = change(userId, late ? { ...body, playlistId: late } : body);
      // A late change is answered but not emitted, otherwise the rows of a rundown that has left
      // the desk would appear on pages that show the new one.
      if (!late) this.push(userId, result.playlist, rundownIdOf(body.playlistId));
      response.json({ status: 'ok', ...result });
    });
  }

  /** Controllers show what comes last: after a change of a rundown that isn't open, that is the one on their desk. */
  private push(userId: number, playlist: PlaylistItem[], rundown: number | undefined): void {
    // With rundown 7 named and not on the desk, two updates go out: the rows of 7, then the
    // working rows. The reverse order would leave 7 showing. For the working rundown there is one
    // update, and the desk is told that it changed.
    this.socketHandler.emitToUser('playlist:update', playlist, userId);
    if (rundown) this.socketHandler.emitToUser('playlist:update', this.playlistService.getUserPlaylist(userId), userId);
    else this.openRundowns.changed(userId);
  }

  /** What is named by its id and stands on the desk is changed there, so that the saved rundown follows. */
  private aimed(named: Body, userId: number): Body {
    // An id that reads as NaN or 0 is left as it came, so that rundownIdOf decides about it later.
    // If 7 is on the desk, a copy with playlistId null is returned, which rundownIdOf reads as the
    // working rundown; the request itself is not altered.
    const rundown = leadingInteger(named.playlistId);
    return rundown && this.openRundowns.isOnDesk(userId, rundown) ? { ...named, playlistId: null } : named;
  }

  /** The rundown that a page still showed while another one was opened: what was done there belongs there. */
  private rundownOfLate(request: Request, userId: number): number | undefined {
    return this.openRundowns.rundownOfTurn(userId, request.get(TURN_HEADER));
  }
}

/** The saved rundown that the rows of a request belong to, by its name. */
function savedRundownOf(request: Request): string {
  // Header values cannot carry arbitrary Unicode, so the name is read as percent-encoded text.
  // Trimming comes before decoding, so encoded spaces at its ends survive the trim.
  return percentDecoded((request.get('X-Torva-Rundown-Filename') ?? '').trim());
}

function loggedCaller(request: Request): string {
  const address = request.get('X-Forwarded-For') || request.socket.remoteAddress || 'unknown';
  return `ip=${address} ua=${request.get('User-Agent')?.slice(0, 80) || 'unknown'}`;
}
