/** The fonts that the designer offers, with their file on the server: a studio without internet has them too. */
export const DESIGNER_FONTS = [
  { family: 'Inter', file: '' },
  { family: 'Instrument Sans', file: 'instrument-sans.css' },
  { family: 'IBM Plex Sans', file: 'ibm-plex-sans.css' },
  { family: 'Noto Sans', file: 'noto-sans.css' },
] as const;
