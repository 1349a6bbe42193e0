/** The five colours a station sets; what stands on the key is chosen by contrast. All are `#rrggbb`. */
export interface GraphicColours {
  /** Plates. */
  ground: string;
  /** All reading. */
  text: string;
  /** Second lines, on the ground only. */
  muted: string;
  /** Keys: the block at the head of a plate. */
  primary: string;
  /** Spark and separators: it means "new". */
  accent: string;
}

/** Ready-made schemes, each checked over night and noon pictures; the first is what graphics show by themselves. */
export const colourSchemes = {
  Harbour: { ground: '#0e1f57', text: '#f6f8ff', muted: '#a9baec', primary: '#2f5bff', accent: '#ffc247' },
  Signal: { ground: '#a50f24', text: '#fff7f2', muted: '#ffc9c2', primary: '#3a0610', accent: '#ffb38a' },
  Daylight: { ground: '#ffffff', text: '#0c2224', muted: '#4a6466', primary: '#00635f', accent: '#ff7147' },
} satisfies Record<string, GraphicColours>;

export const defaultColours: GraphicColours = colourSchemes.Harbour;

const HEX_COLOUR = /^#[0-9a-f]{6}$/i;

/** The colours found in any stored or sent value; what is missing or unusable keeps the fallback's. */
export function readColours(value: unknown, fallback = defaultColours): GraphicColours {
  const given = Object(value) as Record<string, unknown>;
  const colour = (name: keyof GraphicColours) => (isColour(given[name]) ? given[name] : fallback[name]);
  return {
    ground: colour('ground'),
    text: colour('text'),
    muted: colour('muted'),
    primary: colour('primary'),
    accent: colour('accent'),
  };
}

export function isColour(value: unknown): value is string {
  return typeof value === 'string' && HEX_COLOUR.test(value);
}
