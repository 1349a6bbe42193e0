import { readColours } from '../../../shared/graphicColours.ts';
import { get } from '../../shared/api.ts';
import { attempt, desk } from './desk.ts';

export interface ColourSetting {
  colors?: unknown;
  profileName?: string;
  enabled: boolean;
}

export type LogoType = 'white' | 'rgb';

/** Colours and logos of the account: graphics are played with them. */
export async function loadLook(): Promise<void> {
  const [setting, white, rgb] = await Promise.all([
    attempt('The colours could not be read', () => get<ColourSetting>('/api/settings/colors')),
    logoUrl('white'),
    logoUrl('rgb'),
  ]);
  const colors = setting?.enabled ? readColours(setting.colors) : null;
  desk.set({ look: { colors, standardLogoWhiteUrl: white, standardLogoRgbUrl: rgb } });
}

async function logoUrl(type: LogoType): Promise<string | null> {
  const logo = await attempt('The logos could not be read', () =>
    get<{ exists: boolean; url?: string }>(`/api/logos/${type}`),
  );
  return logo?.exists ? (logo.url ?? null) : null;
}
