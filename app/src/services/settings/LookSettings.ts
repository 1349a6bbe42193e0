import type { RenderBackground } from '../../../shared/hubEvents.ts';
import type { Connection } from '../../database/connection.ts';
import { SettingsRepository } from '../../repositories/settings/SettingsRepository.ts';
import { messageOf, refusal } from '../../utils/errors.ts';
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

type PerUserKey = 'user_colors' | 'color_profiles' | 'brand_colours' | 'user_fonts';

const DEFAULT_SUBTITLE_OFFSET = 140;
const MOST_CHARACTERS = 100_000;

/**
 * How the graphics of an account look. Some of it lives in the settings document, some in the database; the generic
 * settings routes may have written anything there, so every reader makes do with what it finds.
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
    const entry = this.documentValue('user_colors', userId);
    if (!isRecord(entry)) return { enabled: false };
    return { colors: entry.colors, profileName: entry.profileName, enabled: entry.enabled || false };
  }

  saveColours(userId: number, { colors, profileName, enabled }: ColourSettings): void {
    this.saveDocumentValue('user_colors', userId, { colors, profileName, enabled: enabled || false });
  }

  colourProfiles(userId: number): ColourProfile[] {
    const profiles = this.documentValue('color_profiles', userId);
    return Array.isArray(profiles) ? profiles.filter(isRecord).map((one) => one as unknown as ColourProfile) : [];
  }

  /** A profile of the same name is replaced in its place. */
  saveColourProfile(userId: number, profile: ColourProfile): void {
    const profiles = this.colourProfiles(userId);
    const place = profiles.findIndex(({ name }) => name === profile.name);
    if (place < 0) profiles.push(profile);
    else profiles[place] = profile;
    this.saveDocumentValue('color_profiles', userId, profiles);
  }

  deleteColourProfile(userId: number, name: string): void {
    const others = this.colourProfiles(userId).filter((profile) => profile.name !== name);
    this.saveDocumentValue('color_profiles', userId, others);
  }

  brandColours(userId: number): unknown[] {
    const stored = this.readRow(userId, 'brand_colours');
    const colours = stored === undefined ? this.documentValue('brand_colours', userId) : stored;
    return Array.isArray(colours) ? colours : [];
  }

  saveBrandColours(userId: number, colours: unknown[]): void {
    this.saveRow(userId, 'brand_colours', colours);
    this.saveDocumentValue('brand_colours', userId, colours);
  }

  /** Null when something else was stored in its place. */
  subtitleOffset(userId: number): number | null {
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
    this.saveRow(userId, 'subtitle_offset', offset);
  }

  /** The font of all graphics. Accounts from before have it in the settings document, from where it moves. */
  loadGlobalFontForUser(userId: number): unknown {
    const stored = this.readRow(userId, 'global_font');
    if (stored !== undefined) return stored;
    const older = this.documentValue('user_fonts', userId);
    if (older === undefined) return undefined;
    try {
      this.settings.set('user', userId, 'global_font', JSON.stringify(older));
    } catch (error) {
      console.error(`[Settings] Error migrating global_font to DB: ${messageOf(error)}`);
    }
    return older;
  }

  saveGlobalFont(userId: number, font: unknown): void {
    this.saveRow(userId, 'global_font', font);
    this.saveDocumentValue('user_fonts', userId, font);
  }

  loadRenderBackgroundForUser(userId: number): RenderBackground {
    return this.loadRenderBackground('user', userId, 'render_background');
  }

  loadRenderBackgroundForTeam(teamId: number): RenderBackground {
    return this.loadRenderBackground('team', teamId, 'team render_background');
  }

  saveRenderBackgroundForUser(userId: number, setting: RenderBackground): void {
    this.settings.set('user', userId, 'render_background', JSON.stringify(setting));
  }

  saveRenderBackgroundForTeam(teamId: number, setting: RenderBackground): void {
    this.settings.set('team', teamId, 'render_background', JSON.stringify(setting));
  }

  private loadRenderBackground(owner: 'user' | 'team', ownerId: number, what: string): RenderBackground {
    try {
      return normalizeRenderBackgroundSetting(this.settings.get(owner, ownerId, 'render_background'));
    } catch (error) {
      console.error(`[Settings] Error loading ${what} from DB: ${messageOf(error)}`);
      return normalizeRenderBackgroundSetting(null);
    }
  }

  /** The parsed value, or nothing when there is none that can be read. */
  private readRow(userId: number, key: string): unknown {
    try {
      const stored = this.settings.get('user', userId, key);
      return stored ? JSON.parse(stored) : undefined;
    } catch (error) {
      console.error(`[Settings] Error loading ${key} from DB: ${messageOf(error)}`);
      return undefined;
    }
  }

  /** A row that can't be written fails the request, and the settings document keeps what it had. */
  private saveRow(userId: number, key: string, value: unknown): void {
    requireSmall(value);
    try {
      this.settings.set('user', userId, key, JSON.stringify(value ?? null));
    } catch (error) {
      console.error(`[Settings] Error saving ${key} to DB: ${messageOf(error)}`);
      throw error;
    }
  }

  private documentValue(key: PerUserKey, userId: number): unknown {
    const values = this.configService.getConfig()[key];
    return isRecord(values) ? values[userId] : undefined;
  }

  private saveDocumentValue(key: PerUserKey, userId: number, value: unknown): void {
    requireSmall(value);
    const document = this.configService.getConfig();
    const values = isRecord(document[key]) ? document[key] : {};
    // A copy: what can't be written must not stay in the document that everybody's settings are written with.
    this.configService.saveConfig({ ...document, [key]: { ...values, [userId]: value } });
  }
}

/** Every change writes the settings document of all accounts: none may make that slow for the others. */
function requireSmall(value: unknown): void {
  if (JSON.stringify(value ?? null).length > MOST_CHARACTERS) throw refusal('These settings are too large', 413);
}
