import type { Request, RequestHandler } from 'express';
import { type NewsSuitePalette, validate } from '../../../shared/newsSuitePalette.ts';
import { isDesktopRuntime } from '../../config/index.ts';
import type { DatabaseService } from '../../database/DatabaseService.ts';
import { NewsSuitePackageService } from '../../services/rundown/NewsSuitePackageService.ts';
import type { OpenRundownService } from '../../services/rundown/OpenRundownService.ts';
import { PlaylistService } from '../../services/rundown/PlaylistService.ts';
import { messageOf, refusal } from '../../utils/errors.ts';
import { asText, isNothing, numericReading } from '../../utils/looseValues.ts';
import { answering, type Body, bodyOf } from '../answers.ts';

type Publish = (colours: NewsSuitePalette, userId: number, playlistId?: number | null) => void;

/** The colours that the news graphics of a rundown share. */
export class NewsSuitePackageController {
  constructor(
    private readonly database: DatabaseService,
    private readonly openRundowns: OpenRundownService,
    readonly publish: Publish,
  ) {}

  load(userId: number, playlistId: number | null = null): NewsSuitePalette {
    return new NewsSuitePackageService(this.database.getDb()).load(userId, playlistId);
  }

  /** The rundown that a request names, in its query or else its body; null when it names none or the one on the desk. */
  private rundownOf(request: { query?: Body; body?: unknown }, userId: number): number | null {
    const value = request.query?.playlistId ?? (request.body as Body | undefined)?.playlistId;
    if (isNothing(value) || value === '') return null;
    const id = typeof value === 'boolean' ? Number.NaN : numericReading(value);
    if (!Number.isSafeInteger(id) || id < 1) throw new Error('Invalid playlistId.');
    return this.openRundowns.isOnDesk(userId, id) ? null : id;
  }

  /** What an update of a news graphic carries to the render pages. */
  forPlayback({ newsSuitePlaylistId, newsSuitePalette, broadcast }: Body, userId: number): Body {
    // A desktop tells its team with the colours of its own rundown, which isn't here.
    if (broadcast && newsSuitePalette && !isDesktopRuntime()) return { newsSuitePalette: validate(newsSuitePalette) };
    const playlistId = this.rundownOf({ body: { playlistId: newsSuitePlaylistId } }, userId);
    return { newsSuitePalette: this.load(userId, playlistId), newsSuitePlaylistId: playlistId };
  }

  readonly get: RequestHandler = (request, ...rest) => this.reading(request.user!.id)(request, ...rest);

  /** Answers with the palette of an account's rundown: to its controller, and by token to render pages. */
  reading(userId: number): RequestHandler {
    return answering(
      'error',
      (request, response) => {
        response.json({ status: 'ok', colours: this.load(userId, this.rundownOf(request, userId)) });
      },
      {
        logged: '[NewsSuitePackage] Loading colours failed:',
        otherwise: 'Unable to load News Suite package colours.',
      },
    );
  }

  readonly save = answering(
    'error',
    (request, response) => {
      const userId = request.user!.id;
      const { colours, playlistId } = this.sentIn(request, userId);
      if (playlistId) new NewsSuitePackageService(this.database.getDb()).save(userId, playlistId, colours);
      else this.saveWorking(userId, colours, asText(bodyOf(request).filename));
      this.publish(colours, userId, playlistId);
      response.json({ status: 'ok', colours });
    },
    { logged: '[NewsSuitePackage] Saving colours failed:', otherwise: 'Unable to save News Suite package colours.' },
  );

  private sentIn(request: Request, userId: number) {
    try {
      return { colours: validate(bodyOf(request).colours), playlistId: this.rundownOf(request, userId) };
    } catch (error) {
      throw refusal(messageOf(error));
    }
  }

  /** The working rundown's palette, and that of the file it was opened from. */
  private saveWorking(userId: number, colours: NewsSuitePalette, filename?: string): void {
    const db = this.database.getDb();
    const palettes = new NewsSuitePackageService(db);
    db.transaction(() => {
      palettes.save(userId, new PlaylistService(db).ensureDefaultPlaylist(userId), colours);
      if (filename) palettes.saveNamed(userId, filename, colours);
    })();
  }
}
