/*
 * Reads the account's desk, puts another rundown on it, or saves what is there under a title. The
 * handlers resolve the account first, and those that change something read the desk again
 * afterwards, so that the answer and the socket events show the state after the change. Opening
 * emits the desk, then the rows, then the palette; saving under a title emits the desk alone.
 */
import type { Request } from 'express';
import type { NewsSuitePalette } from '../../../shared/newsSuitePalette.ts';
import { TURN_HEADER } from '../../../shared/rundown.ts';
import type { AuthMiddleware } from '../../middleware/AuthMiddleware.ts';
import { ANOTHER_OPENED, type OpenRundownService } from '../../services/rundown/OpenRundownService.ts';
import type { PlaylistService } from '../../services/rundown/PlaylistService.ts';
import type { SocketHandler } from '../../socket/SocketHandler.ts';
import { refusal } from '../../utils/errors.ts';
import { asText } from '../../utils/looseValues.ts';
import { answering, bodyOf, typedIn } from '../answers.ts';
import { needFilled, needPresent, rundownIdOf } from './requests.ts';

/** Which rundown stands on the desk. All controllers of the account show the same one. */
export class OpenRundownController {
  constructor(
    private readonly openRundowns: OpenRundownService,
    private readonly working: PlaylistService,
    private readonly authMiddleware: AuthMiddleware,
    private readonly socketHandler: SocketHandler,
    private readonly publishNewsSuitePalette: (colours: NewsSuitePalette, userId: number) => void,
  ) {}

  readonly get = answering('message', (request, response) => {
    const userId = this.authMiddleware.getUserId(request);
    response.json({ status: 'ok', ...this.openRundowns.desk(userId), playlist: this.working.getUserPlaylist(userId) });
  });

  readonly open = answering('message', (request, response) => {
    const userId = this.authMiddleware.getUserId(request);
    // The arguments are evaluated first: rows that came with the request have become a rundown
    // before the desk changes, and a refusal in fileOf means that open is not called.
    this.openRundowns.open(userId, this.fileOf(request, userId), asText(bodyOf(request).by));
    const open = this.openRundowns.desk(userId);
    const playlist = this.working.getUserPlaylist(userId);
    this.socketHandler.emitToUser('playlist:open', open, userId);
    this.socketHandler.emitToUser('playlist:update', playlist, userId);
    this.publishNewsSuitePalette(this.working.getWorkingPalette(userId), userId);
    response.json({ status: 'ok', ...open, playlist });
  });

  readonly saveAs = answering('message', (request, response) => {
    const userId = this.authMiddleware.getUserId(request);
    // Whoever still shows an earlier one means that one, and it is saved.
    if (this.openRundowns.rundownOfTurn(userId, request.get(TURN_HEADER))) throw refusal(ANOTHER_OPENED, 409);
    // Only a literal true replaces; the text "true" or the number 1 is passed on as false.
    this.openRundowns.saveAs(userId, titleOf(request), bodyOf(request).replace === true);
    const open = this.openRundowns.desk(userId);
    this.socketHandler.emitToUser('playlist:open', open, userId);
    response.json({ status: 'ok', ...open });
  });

  /** A request names a saved rundown by file or id, or brings rows that become one; null is a new rundown. */
  private fileOf(request: Request, userId: number): string | null {
    const { file, playlistId, playlist } = bodyOf(request);
    // Rows win over an id, and an id over a file. The test is for undefined alone, so a null
    // playlist also goes to add, while a playlistId of null, 0 or the empty text falls through to
    // file.
    if (playlist !== undefined) return this.openRundowns.add(userId, titleOf(request), playlist);
    const rundown = rundownIdOf(playlistId);
    if (rundown) return this.openRundowns.fileOfRundown(userId, rundown);
    needPresent('missing file', file);
    return file as string | null;
  }
}

/**
 * Trims before the check, so a title of nothing but spaces is refused as missing.
 */
function titleOf(request: Request): string {
  const title = typedIn(request, 'title').title.trim();
  needFilled('missing title', title);
  return title;
}
