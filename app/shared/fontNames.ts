/** A font's name as CSS takes it, whatever is in it. */
export function quoted(family: string): string {
  return `'${family.replaceAll(/['\\]/g, '')}'`;
}

/** The fonts that graphics bring, so that every alphabet and emoji can be read also on a computer with few fonts. */
export const FAMILIES = [
  'Instrument Sans',
  'Noto Sans',
  ...['Arabic', 'Hebrew', 'Devanagari', 'Thai', 'JP', 'KR', 'SC'].map((script) => `Noto Sans ${script}`),
]
  .map((family) => `'${family} Variable'`)
  .concat("'Noto Color Emoji'")
  .join();

/**
 * What a text is set in: its own font, and others for the letters that this one lacks. Where a font of the computer comes
 * first, Chromium keeps the boxes that it drew before the letters came: so one of the server's does, which has none.
 */
export const fontsFrom = (family: string) => `'No Letters',${quoted(family || 'Inter')},${FAMILIES},sans-serif`;
