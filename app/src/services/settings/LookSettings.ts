/*
 * Keeps the look of an account's graphics (colours, profiles, brand colours, font, subtitle offset
 * and render background) as settings in the database. The first four are read through load, which
 * falls back on the older settings document and copies what it finds there into the database.
 * Render backgrounds, which a team can have too, and the subtitle offset have no such older place.
 * A failed read is logged and answered with a fallback, whereas a failed save reaches the caller.
 */
import type { RenderBackground } from '../../../shared/hubEvents.ts';
import type { Connection } from '../../database/connection.ts';
import { SettingsRepository } from '../../repositories/settings/SettingsRepository.ts';
import { isRefusal, messageOf } from '../../utils/errors.ts';
import { isRecord, leadingInteger } from '../../utils/looseValues.ts';
import type { ConfigService } from '../ConfigService.ts';
import { normalizeRenderBackgroundSetting } from './renderBackground.ts';

export interface ColourSettings {
  colors?: unknown;
  profileName?: unknown;
  enabled: unknown;
}

export interface ColourProfile {
  name: string;
  colors?: unknown;
}

/**
 * The keys that load may look for in the settings document as well. All but global_font have the
 * same name there.
 */
type LookKey = 'user_colors' | 'color_profiles' | 'brand_colours' | 'global_font';

const DEFAULT_SUBTITLE_OFFSET = 140;

/**
 * How the graphics of an account look. The generic settings routes may have written anything in its place, so every
 * reader makes do with what it finds.
 */
export class LookSettings {
  private readonly settings: SettingsRepository;

  constructor(
    private readonly configService: ConfigService,
    connection: Connection,
  ) {
    this.settings = new SettingsRepository(connection);
  }

  colours(userId: number): ColourSettings {
    const entry = this.load(userId, 'user_colors');
    if (!isRecord(entry)) return { enabled: false };
    return { colors: entry.colors, profileName: entry.profileName, enabled: entry.enabled || false };
  }

  saveColours(userId: number, { colors, profileName, enabled }: ColourSettings): void {
    // An absent enabled is stored as false, the same value that colours gives for it.
    this.save(userId, 'user_colors', { colors, profileName, enabled: enabled || false });
  }

  colourProfiles(userId: number): ColourProfile[] {
    const profiles = this.load(userId, 'color_profiles');
    return Array.isArray(profiles) ? profiles.filter(isRecord).map((one) => one as unknown as ColourProfile) : [];
  }

  /** A profile of the same name is replaced in its place. */
  saveColourProfile(userId: number, profile: ColourProfile): void {
    // The list is stored as a whole, so it has to be read first. That reading also brings in
    // profiles that are still in the older document; without it, the saved list would hide them.
    const profiles = this.colourProfiles(userId);
    const place = profiles.findIndex(({ name }) => name === profile.name);
    if (place < 0) profiles.push(profile);
    else profiles[place] = profile;
    this.save(userId, 'color_profiles', profiles);
  }

  deleteColourProfile(userId: number, name: string): void {
    // Removes whatever has exactly this name, and saves the list even when nothing matched.
    const others = this.colourProfiles(userId).filter((profile) => profile.name !== name);
    this.save(userId, 'color_profiles', others);
  }

  brandColours(userId: number): unknown[] {
    const colours = this.load(userId, 'brand_colours');
    return Array.isArray(colours) ? colours : [];
  }

  saveBrandColours(userId: number, colours: unknown[]): void {
    this.save(userId, 'brand_colours', colours);
  }

  /** Null when something else was stored in its place. */
  subtitleOffset(userId: number): number | null {
    // Nothing stored and a failed read both give 140, a stored "25" gives 25, and text that does
    // not begin with a number gives null.
    try {
      const stored = this.settings.get('user', userId, 'subtitle_offset');
      if (!stored) return DEFAULT_SUBTITLE_OFFSET;
      const offset = leadingInteger(stored);
      return Number.isNaN(offset) ? null : offset;
    } catch (error) {
      console.error(`[Settings] Error loading subtitle_offset from DB: ${messageOf(error)}`);
      return DEFAULT_SUBTITLE_OFFSET;
    }
  }

  saveSubtitleOffset(userId: number, offset: number): void {
    this.save(userId, 'subtitle_offset', offset);
  }

  /** The font of all graphics. */
  loadGlobalFontForUser(userId: number): unknown {
    return this.load(userId, 'global_font');
  }

  saveGlobalFont(userId: number, font: unknown): void {
    this.save(userId, 'global_font', font);
  }

  loadRenderBackgroundForUser(userId: number): RenderBackground {
    return this.loadRenderBackground('user', userId, 'render_background');
  }

  loadRenderBackgroundForTeam(teamId: number): RenderBackground {
    return this.loadRenderBackground('team', teamId, 'team render_background');
  }

  saveRenderBackgroundForUser(userId: number, setting: RenderBackground): void {
    // Goes to the repository directly and not through save, so a failure is thrown without a line
    // in the log.
    this.settings.set('user', userId, 'render_background', JSON.stringify(setting));
  }

  saveRenderBackgroundForTeam(teamId: number, setting: RenderBackground): void {
    this.settings.set('team', teamId, 'render_background', JSON.stringify(setting));
  }

  /**
   * The stored text is normalised on each read, so callers get a complete setting even from older
   * or damaged values. A failed read gives the same result as no setting at all: transparent, for
   * both targets.
   */
  private loadRenderBackground(owner: 'user' | 'team', ownerId: number, what: string): RenderBackground {
    try {
      return normalizeRenderBackgroundSetting(this.settings.get(owner, ownerId, 'render_background'));
    } catch (error) {
      console.error(`[Settings] Error loading ${what} from DB: ${messageOf(error)}`);
      return normalizeRenderBackgroundSetting(null);
    }
  }

  /** Accounts from before have it in the settings document, from where it moves. */
  private load(userId: number, key: LookKey): unknown {
    // The document calls the fonts user_fonts, while the database key is global_font.
    const values = this.configService.getConfig()[key === 'global_font' ? 'user_fonts' : key];
    // Undefined means that the document has nothing for this user, and it is also what callers get
    // when the database has nothing either.
    const older = isRecord(values) ? values[userId] : undefined;
    try {
      const stored = this.settings.get('user', userId, key);
      // What is in the database wins, even if the document still holds an older value.
      if (stored) return JSON.parse(stored);
      // Copied on the first read, so later ones no longer depend on the document. If the copy
      // fails, the error is logged, the older value is still returned, and the next read tries
      // again.
      if (older !== undefined) this.settings.set('user', userId, key, JSON.stringify(older));
    } catch (error) {
      console.error(`[Settings] Error loading ${key} from DB: ${messageOf(error)}`);
    }
    return older;
  }

  private save(userId: number, key: LookKey | 'subtitle_offset', value: unknown): void {
    try {
      this.settings.keep(userId, key, value);
    } catch (error) {
      // A refusal is an answer meant for the caller and no fault of the database, so it is not
      // logged. Both kinds are thrown on, so that nobody takes the value for saved.
      if (!isRefusal(error)) console.error(`[Settings] Error saving ${key} to DB: ${messageOf(error)}`);
      throw error;
    }
  }
}
