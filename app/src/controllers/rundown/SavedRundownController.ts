/*
 * Saves, lists, loads and deletes an account's rundowns by file name. Except for the list, a
 * request is checked first, then what is on the desk is saved, and only then is the named file
 * touched; a refused request therefore saves nothing. After a save or a deletion the desk is asked
 * to let go of that file, and pages hear of it only if it did.
 */
import type { Request } from 'express';
import type { AuthMiddleware } from '../../middleware/AuthMiddleware.ts';
import type { NewsSuitePackageService } from '../../services/rundown/NewsSuitePackageService.ts';
import type { OpenRundownService } from '../../services/rundown/OpenRundownService.ts';
import type { ProjectService } from '../../services/rundown/ProjectService.ts';
import type { SocketHandler } from '../../socket/SocketHandler.ts';
import { refusal } from '../../utils/errors.ts';
import { answering, bodyOf, refusing } from '../answers.ts';
import { needFilled } from './requests.ts';

/** Saved rundowns over HTTP, where they are called files. */
export class SavedRundownController {
  constructor(
    private readonly projectService: ProjectService,
    private readonly palettes: NewsSuitePackageService,
    private readonly openRundowns: OpenRundownService,
    private readonly authMiddleware: AuthMiddleware,
    private readonly socketHandler: SocketHandler,
  ) {}

  readonly save = answering('message', (request, response) => {
    const { filename, playlist, newsSuitePalette } = bodyOf(request);
    needFilled('missing filename', filename);
    const userId = this.userWithAllSaved(request);
    const file = this.projectService.savePlaylist(userId, filename as string, playlist, newsSuitePalette);
    // Takes the name that savePlaylist returned, not the one that was sent, so the desk is
    // compared with the file as it was stored.
    this.letGo(userId, file);
    response.json({ status: 'ok', file });
  });

  readonly list = answering('message', (request, response) => {
    response.json(this.projectService.listPlaylists(this.authMiddleware.getUserId(request)));
  });

  readonly load = refusing('message', (request, response) => {
    const { file } = request.query;
    needFilled('missing file param', file);
    const userId = this.userWithAllSaved(request);
    // Rows and palette are looked up under the same name, after the desk was saved, so a file that
    // is also open is read with its latest changes.
    response.json({
      status: 'ok',
      playlist: this.projectService.loadPlaylist(userId, file as string),
      newsSuitePalette: this.palettes.loadNamed(userId, file as string),
    });
  });

  readonly delete = answering('message', (request, response) => {
    const { file } = bodyOf(request);
    needFilled('missing file', file);
    const userId = this.userWithAllSaved(request);
    this.projectService.deletePlaylist(userId, file as string, { missing: 'not found' });
    this.letGo(userId, file as string);
    response.json({ status: 'ok', message: 'deleted' });
  });

  readonly deleteEmpty = refusing('message', (request, response) => {
    const { file } = bodyOf(request);
    // Stricter than the other deletion: something other than text, or text of only spaces, is
    // refused. The name itself is passed on untrimmed.
    if (typeof file !== 'string' || !file.trim()) throw refusal('missing file');
    const userId = this.userWithAllSaved(request);
    const deleted = this.projectService.deletePlaylist(userId, file, { onlyIfEmpty: true });
    // A rundown that was kept stays on the desk. The answer is ok in either case, and the caller
    // learns the outcome from deleted.
    if (deleted) this.letGo(userId, file);
    response.json({ status: 'ok', deleted });
  });

  /** The account of a request; what changed a moment ago is in its saved rundown from here on. */
  private userWithAllSaved(request: Request): number {
    const userId = this.authMiddleware.getUserId(request);
    this.openRundowns.save(userId);
    return userId;
  }

  private letGo(userId: number, file: string): void {
    // The desk is read after letting go, so the event shows what stands there now. When this
    // returns false, the desk is unchanged and nothing is emitted.
    if (!this.openRundowns.letGo(userId, file)) return;
    this.socketHandler.emitToUser('playlist:open', this.openRundowns.desk(userId), userId);
  }
}
