import { DESIGNER_FONTS } from '../../../../shared/designer/fonts.ts';
import { get } from '../../../shared/api.ts';
import { createStore } from '../../../shared/store.ts';

interface Font {
  family: string;
  /** On the server, below its folder of fonts; none for a font that every graphic brings. */
  file: string;
}

/** The fonts that one can choose from. */
export const fonts = createStore<{ offered: readonly Font[] }>({ offered: DESIGNER_FONTS });

/** Offers those that the studio has added to its own, too. */
export async function readOwnFonts(): Promise<void> {
  const [{ fonts: files }, { user }] = await Promise.all([
    get<{ fonts: { name: string; filename: string }[] }>('/api/fonts'),
    get<{ user: { id: number } }>('/api/auth/me'),
  ]);
  const own = files.map(({ name, filename }) => ({ family: name, file: `user_${user.id}/${filename}` }));
  const offered = new Map([...own, ...DESIGNER_FONTS].map((font) => [font.family, font]));
  fonts.set({ offered: [...offered.values()] });
}
