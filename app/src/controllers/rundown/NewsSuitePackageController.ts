import type { Request, Response } from 'express';
import { type NewsSuitePalette, validate } from '../../../shared/newsSuitePalette.ts';
import type { DatabaseService } from '../../database/DatabaseService.ts';
import { NewsSuitePackageService } from '../../services/rundown/NewsSuitePackageService.ts';
import { PlaylistService } from '../../services/rundown/PlaylistService.ts';
import { messageOf } from '../../utils/errors.ts';
import { asText, isNothing, numericReading } from '../../utils/looseValues.ts';
import { answerError, type Body, bodyOf } from '../answers.ts';

type Publish = (colours: NewsSuitePalette, userId: number, playlistId?: number | null) => void;

/** The colours that the news graphics of a rundown share. */
export class NewsSuitePackageController {
  constructor(
    private readonly database: DatabaseService,
    readonly publish: Publish,
  ) {}

  load(userId: number, playlistId: number | null = null): NewsSuitePalette {
    return new NewsSuitePackageService(this.database.getDb()).load(userId, playlistId);
  }

  /** The rundown that a request names, in its query or else its body; null when it names none. */
  playlistId(request: { query?: Body; body?: unknown }): number | null {
    const value = request.query?.playlistId ?? (request.body as Body | undefined)?.playlistId;
    if (isNothing(value) || value === '') return null;
    const id = typeof value === 'boolean' ? Number.NaN : numericReading(value);
    if (!Number.isSafeInteger(id) || id < 1) throw new Error('Invalid playlistId.');
    return id;
  }

  /** What an update of a news graphic carries to the render pages. */
  forPlayback({ newsSuitePlaylistId }: Body, userId: number): Body {
    const playlistId = this.playlistId({ body: { playlistId: newsSuitePlaylistId } });
    return { newsSuitePalette: this.load(userId, playlistId), newsSuitePlaylistId: playlistId };
  }

  readonly get = (request: Request, response: Response): void => this.answer(request, response, request.user!.id);

  /** Answers with the palette of an account's rundown: to its controller, and by token to render pages. */
  answer(request: Request, response: Response, userId: number): void {
    try {
      response.json({ status: 'ok', colours: this.load(userId, this.playlistId(request)) });
    } catch (error) {
      console.error('[NewsSuitePackage] Loading colours failed:', error);
      answerError(response, 500, 'Unable to load News Suite package colours.');
    }
  }

  readonly save = (request: Request, response: Response): void => {
    const { colours: sent, filename } = bodyOf(request);
    let colours: NewsSuitePalette;
    let playlistId: number | null;
    try {
      colours = validate(sent);
      playlistId = this.playlistId(request);
    } catch (error) {
      answerError(response, 400, messageOf(error));
      return;
    }
    try {
      const userId = request.user!.id;
      if (playlistId) new NewsSuitePackageService(this.database.getDb()).save(userId, playlistId, colours);
      else this.saveWorking(userId, colours, asText(filename));
      this.publish(colours, userId, playlistId);
      response.json({ status: 'ok', colours });
    } catch (error) {
      console.error('[NewsSuitePackage] Saving colours failed:', error);
      answerError(response, 500, 'Unable to save News Suite package colours.');
    }
  };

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
