import { type OpenRundown, type PlaylistItem, type TypedOver, titleOf } from '../../../shared/rundown.ts';
import type { Connection } from '../../database/connection.ts';
import { OpenRundownRepository } from '../../repositories/rundown/OpenRundownRepository.ts';
import { PlaylistRepository } from '../../repositories/rundown/PlaylistRepository.ts';
import { refusal } from '../../utils/errors.ts';
import { isRecord, recordFromJson } from '../../utils/looseValues.ts';
import { fileOf, firstFree, plainLetters, refuseLongName, rundownNameOf, WORKING_RUNDOWN } from './fileNames.ts';
import type { PlaylistService } from './PlaylistService.ts';
import type { ProjectService } from './ProjectService.ts';
import type { RowRequest } from './rowRequest.ts';

/** The saved rundown follows in the first quiet moment: it costs milliseconds, and nothing is lost without it. */
const QUIET_MS = 500;
const REMEMBERED_TURNS = 20;
export const ANOTHER_OPENED = 'Another rundown was opened meanwhile';
const NO_SUCH_RUNDOWN = 'There is no such rundown';
const WORKING_FILE = fileOf(WORKING_RUNDOWN);

/**
 * What stands on an account's desk is the working rundown and, once it has a name, a saved one too, which follows its
 * changes. Each operation runs to its end before the next, so no change falls between the rows and their name.
 */
export class OpenRundownService {
  private readonly desks: OpenRundownRepository;
  private readonly rundowns: PlaylistRepository;
  /** Accounts whose saved rundown has every change; after a start nobody knows. */
  private readonly upToDate = new Set<number>();
  private readonly saving = new Map<number, NodeJS.Timeout>();
  /** Hears of each account that has another rundown on its desk. */
  onOpened: (userId: number) => void = () => {};

  constructor(
    db: Connection,
    private readonly working: PlaylistService,
    private readonly saved: ProjectService,
  ) {
    this.desks = new OpenRundownRepository(db);
    this.rundowns = new PlaylistRepository(db);
  }

  /** Pages once named it themselves, also like the working rundown: that is none. */
  desk(userId: number): OpenRundown {
    const desk = this.desks.read(userId);
    const file = desk.file && fileOf(rundownNameOf(desk.file));
    return { ...desk, file: file === WORKING_FILE ? null : file };
  }

  /** Whoever names the working rundown, or the saved one that stands on the desk, means the working one's rows. */
  isOnDesk(userId: number, rundown: number): boolean {
    const files = [WORKING_FILE, this.desk(userId).file ?? WORKING_FILE];
    return files.some((file) => this.rundowns.findByName(userId, rundownNameOf(file)) === rundown);
  }

  /** The file of a rundown that an outside control names by its id. */
  fileOfRundown(userId: number, rundown: number): string {
    const found = this.rundowns.listByName(userId).find(({ id }) => id === rundown);
    if (!found) throw refusal(NO_SUCH_RUNDOWN, 404);
    return fileOf(found.name);
  }

  /** Opens a saved rundown, or a new one. What stood on the desk is kept: without a name it gets the day and time. */
  open(userId: number, filename: string | null, by = ''): void {
    const file = filename === null ? null : fileOf(rundownNameOf(filename));
    this.save(userId);
    const desk = this.desk(userId);
    if (file !== null && [desk.file, WORKING_FILE].includes(file)) return;
    const chosen = file === null ? null : this.find(userId, file);
    this.rundowns.inTransaction(() => {
      const working = this.working.ensureDefaultPlaylist(userId);
      const kept = desk.file || this.rundowns.isEmpty(working) ? desk : this.saveNew(userId, desk, dayAndTime());
      if (chosen === null) this.working.importPlaylist(userId, []);
      else this.rundowns.copy(chosen, working);
      this.turn(userId, kept, file, by);
    });
  }

  /** Saves rows from elsewhere, such as a booking's, as a rundown of their own; answers its file. */
  add(userId: number, title: string, rows: unknown): string {
    return this.rundowns.inTransaction(() => {
      const desk = this.desk(userId);
      const { file, titles } = this.named(userId, desk, title);
      this.desks.write(userId, { ...desk, titles });
      return this.saved.savePlaylist(userId, file, rows);
    });
  }

  /** Names the working rundown. Another one of that title is replaced only when somebody said so. */
  saveAs(userId: number, title: string, replace: boolean): void {
    this.save(userId);
    this.rundowns.inTransaction(() => {
      const desk = this.desk(userId);
      const taken = this.files(userId).find((file) => file !== WORKING_FILE && titleOf(file, desk.titles) === title);
      if (!taken || !(replace || taken === desk.file)) {
        this.desks.write(userId, this.saveNew(userId, desk, title));
        return;
      }
      this.copyTo(userId, taken);
      this.desks.write(userId, { ...desk, file: taken });
    });
  }

  /** Replaces the working rundown by rows from elsewhere. They are the saved rundown that they name, or none. */
  import(userId: number, rows: unknown, palette: unknown, filename: string): PlaylistItem[] {
    this.working.ensureDefaultPlaylist(userId);
    this.save(userId);
    const named = filename ? fileOf(rundownNameOf(filename)) : null;
    const file = named === WORKING_FILE ? null : named;
    return this.rundowns.inTransaction(() => {
      const desk = this.desk(userId);
      const playlist = this.working.importPlaylist(userId, rows, palette);
      if (file) this.copyTo(userId, file);
      if (file || desk.file) this.turn(userId, desk, file);
      return playlist;
    });
  }

  /** The texts of a row that a change replaces, though who typed it saw something else there (`typedOver`). */
  unseenTexts(userId: number, { id, typedOver, ...change }: RowRequest): TypedOver['texts'] {
    if (!isRecord(typedOver)) return {};
    const row = this.rundowns.row(this.working.ensureDefaultPlaylist(userId), id);
    const unseen = Object.entries(recordFromJson(row?.data)).filter(
      ([key, text]) =>
        text && typeof text === 'string' && key in change && ![change[key], typedOver[key]].includes(text),
    );
    return Object.fromEntries(unseen) as TypedOver['texts'];
  }

  changed(userId: number): void {
    this.upToDate.delete(userId);
    clearTimeout(this.saving.get(userId));
    this.saving.set(userId, setTimeout(() => this.saveInQuiet(userId), QUIET_MS).unref());
  }

  private saveInQuiet(userId: number): void {
    this.saving.delete(userId);
    try {
      this.save(userId);
    } catch (error) {
      console.error('[OpenRundown] Saving failed; the next change tries again:', error);
    }
  }

  /** Gives the saved rundown what it lacks, before anybody reads or replaces it. */
  save(userId: number): void {
    if (this.upToDate.has(userId)) return;
    const { file } = this.desk(userId);
    if (file) this.rundowns.inTransaction(() => this.copyTo(userId, file));
    this.upToDate.add(userId);
  }

  /** Somebody else wrote or deleted a saved rundown. True if what stands on the desk was that one, and no longer is. */
  letGo(userId: number, filename: string): boolean {
    const desk = this.desk(userId);
    if (!desk.file || ![desk.file, WORKING_FILE].includes(fileOf(rundownNameOf(filename)))) return false;
    this.desks.write(userId, { ...desk, file: null });
    return true;
  }

  /** The saved rundown that a change of an earlier turn belongs to; nothing while that one stands on the desk. */
  rundownOfTurn(userId: number, turn: string | undefined): number | undefined {
    const desk = this.desk(userId);
    const named = Number(turn); // a page that was only just opened knows of none
    if (Number.isNaN(named) || named === desk.turn) return undefined;
    const file = desk.earlier[named];
    if (file === desk.file) return undefined;
    // It had no rows, or is longer ago than anybody remembers.
    if (!file) throw refusal(ANOTHER_OPENED, 409);
    return this.find(userId, file);
  }

  private find(userId: number, file: string): number {
    const rundown = this.rundowns.findByName(userId, rundownNameOf(file));
    if (rundown === undefined) throw refusal(NO_SUCH_RUNDOWN, 404);
    return rundown;
  }

  private files(userId: number): string[] {
    return this.rundowns.listByName(userId).map(({ name }) => fileOf(name));
  }

  private copyTo(userId: number, file: string): void {
    const saved = this.saved.ensureRundown(userId, rundownNameOf(file));
    this.rundowns.copy(this.working.ensureDefaultPlaylist(userId), saved);
  }

  private saveNew(userId: number, desk: OpenRundown, title: string): OpenRundown {
    const named = this.named(userId, desk, title);
    this.copyTo(userId, named.file);
    return named;
  }

  /** A title and a file that no other rundown has: "Café" and "Cafè" are two. */
  private named(userId: number, desk: OpenRundown, wanted: string): OpenRundown & { file: string } {
    const files = new Set(this.files(userId));
    const titles = new Set([...files].map((file) => titleOf(file, desk.titles)));
    const title = firstFree(wanted, (each) => titles.has(each));
    const free = firstFree(plainLetters(title), (each) => files.has(fileOf(each)));
    const file = fileOf(free);
    refuseLongName(file); // its number may have made it so
    return { ...desk, file, titles: { ...desk.titles, [file]: title } };
  }

  private turn(userId: number, desk: OpenRundown, file: string | null, by = ''): void {
    const earlier = [...Object.entries(desk.earlier), [desk.turn, desk.file] as const].slice(-REMEMBERED_TURNS);
    this.desks.write(userId, { ...desk, file, turn: desk.turn + 1, earlier: Object.fromEntries(earlier), by });
    this.onOpened(userId);
  }
}

const dayAndTime = () => `Rundown ${new Date().toLocaleString('sv').slice(0, 16).replace(':', '.')}`;
