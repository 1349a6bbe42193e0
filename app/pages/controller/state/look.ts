import { readColours } from '../../../shared/graphicColours.ts';
import { get } from '../../shared/api.ts';
import { newest } from '../../shared/newest.ts';
import { attempt } from '../../shared/notices.ts';
import { type Desk, desk } from './desk.ts';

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

const keep = newest<Desk['look']>((look) => desk.set({ look }));

/** Colours, logos and room for subtitles: graphics are played with them. */
export const loadLook = () => keep(readLook);

async function readLook(): Promise<Desk['look']> {
  const [setting, white, rgb, subtitles, room] = await Promise.all([
    attempt('The colours could not be read', () => get<ColourSetting>('/api/settings/colors')),
    logoUrl('white'),
    logoUrl('rgb'),
    attempt('The subtitles could not be read', () => get<{ value: SubtitleSetting | null }>('/api/settings/subtitles')),
    attempt('The subtitles could not be read', () => get<{ offset: number }>('/api/settings/subtitle-offset')),
  ]);
  // What could not be read is as it was: the graphics of a show don't change because an answer was lost.
  const { look } = desk.get();
  return {
    colors: setting ? (setting.enabled ? readColours(setting.colors) : null) : look.colors,
    standardLogoWhiteUrl: white === undefined ? look.standardLogoWhiteUrl : white,
    standardLogoRgbUrl: rgb === undefined ? look.standardLogoRgbUrl : rgb,
    lift: subtitles && room ? (subtitles.value?.on ? room.offset : 0) : look.lift,
  };
}

/** The logo's address for every render page, wherever it is open; `/api/logos/file/…` gives each caller his own. */
const logoUrl = (type: LogoType): Promise<string | null | undefined> =>
  attempt('The logos could not be read', async () => {
    const { exists } = await get<{ exists: boolean }>(`/api/logos/${type}`);
    if (!exists) return null;
    const { user } = await get<{ user: { id: number } }>('/api/auth/me');
    const file = `/Logos/user_${user.id}/logo_${type}.png`;
    // A new logo has another address, so nobody goes on with the old picture.
    const { headers } = await fetch(file, { method: 'HEAD' });
    return `${file}?${headers.get('etag')?.replaceAll(/\W/g, '')}`;
  });
