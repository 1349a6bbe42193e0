/*
 * Loads and stores the palette kept as JSON text with a rundown, with each lookup tied to the
 * user's id. Palettes pass through validate() before they are stored and again when they are read,
 * and a rundown without one gets the defaults.
 */
import { defaults, type NewsSuitePalette, validate } from '../../../shared/newsSuitePalette.ts';
import type { Connection } from '../../database/connection.ts';
import { NewsPaletteRepository } from '../../repositories/rundown/NewsPaletteRepository.ts';
import { PLAYLIST_NOT_FOUND, rundownNameOf, WORKING_RUNDOWN } from './fileNames.ts';

/** The palette that the news graphics of one rundown share. */
export class NewsSuitePackageService {
  private readonly palettes: NewsPaletteRepository;

  constructor(db: Connection) {
    this.palettes = new NewsPaletteRepository(db);
  }

  /**
   * Without an id the working rundown is read, and defaults are given if there is none; an id that
   * isn't found is an error.
   */
  load(userId: number, playlistId: number | null = null): NewsSuitePalette {
    if (playlistId === null) return paletteFrom(this.palettes.findByName(userId, WORKING_RUNDOWN));
    const rundown = this.palettes.findById(userId, playlistId);
    if (!rundown) throw new Error(PLAYLIST_NOT_FOUND);
    return paletteFrom(rundown);
  }

  loadNamed(userId: number, filename: string): NewsSuitePalette {
    return paletteFrom(this.palettes.findByName(userId, rundownNameOf(filename)));
  }

  /**
   * Returns the palette as validated and stored, which callers should use in place of their input.
   */
  save(userId: number, playlistId: number, colours: unknown): NewsSuitePalette {
    const palette = validate(colours);
    if (!this.palettes.store(userId, playlistId, JSON.stringify(palette))) throw new Error(PLAYLIST_NOT_FOUND);
    return palette;
  }

  /** Saves the palette into the rundown of that file name, where the account has one. */
  saveNamed(userId: number, filename: string, colours: unknown): void {
    const rundown = this.palettes.findByName(userId, rundownNameOf(filename));
    // An unknown name saves nothing and raises no error.
    if (rundown) this.save(userId, rundown.id, colours);
  }
}

/**
 * Stored text that is not valid JSON throws here and does not fall back to the defaults.
 */
function paletteFrom(rundown: { news_suite_palette: string | null } | undefined): NewsSuitePalette {
  return rundown?.news_suite_palette ? validate(JSON.parse(rundown.news_suite_palette)) : defaults();
}
