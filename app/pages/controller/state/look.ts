import { readColours } from '../../../shared/graphicColours.ts';
import { get } from '../../shared/api.ts';
import { attempt, desk } from './desk.ts';

export interface ColourSetting {
  colors?: unknown;
  profileName?: string;
  enabled: boolean;
}

export type LogoType = 'white' | 'rgb';

/** Whether this show has subtitles; the room they take is a setting of its own. */
export interface SubtitleSetting {
  on: boolean;
}

/** Colours, logos and room for subtitles: graphics are played with them. */
export async function loadLook(): Promise<void> {
  const [setting, white, rgb, subtitles, room] = await Promise.all([
    attempt('The colours could not be read', () => get<ColourSetting>('/api/settings/colors')),
    logoUrl('white'),
    logoUrl('rgb'),
    attempt('The subtitles could not be read', () => get<{ value: SubtitleSetting | null }>('/api/settings/subtitles')),
    attempt('The subtitles could not be read', () => get<{ offset: number }>('/api/settings/subtitle-offset')),
  ]);
  const colors = setting?.enabled ? readColours(setting.colors) : null;
  const lift = subtitles?.value?.on ? (room?.offset ?? 0) : 0;
  desk.set({ look: { colors, standardLogoWhiteUrl: white, standardLogoRgbUrl: rgb, lift } });
}

async function logoUrl(type: LogoType): Promise<string | null> {
  const logo = await attempt('The logos could not be read', () =>
    get<{ exists: boolean; url?: string }>(`/api/logos/${type}`),
  );
  return logo?.exists ? (logo.url ?? null) : null;
}
