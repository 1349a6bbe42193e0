import { asText, isNothing, isRecord, numericReading, parseForeignJson } from '../../utils/looseValues.ts';

const DEFAULT = { left: 70, bottom: 70 };
const DEFAULT_TEXT = '70,70,bottom-left';
/** Looks at a run of quotes from its beginning only: from each of its signs, a long one would take minutes. */
const QUOTES_AT_END = /(?<!["'\s])["'\s]+$/;

/** What a placement says, however it was sent or stored: text "x,y,origin" or an object. */
export function parsePlacementValue(value: unknown): unknown {
  if (typeof value === 'object' && value !== null) return value;
  const text = typeof value === 'string' ? value.trim() : '';
  if (!text) return DEFAULT;
  return textOrObjectFromJson(text) ?? text;
}

// Only these begin JSON that counts; plain text is not worth an exception a row.
function textOrObjectFromJson(text: string): unknown {
  if (!/^["{[]/.test(text)) return undefined;
  try {
    return parseForeignJson(text);
  } catch {
    return undefined;
  }
}

/** Almost every placement is written like this already. */
const WRITTEN = /^(0|-?[1-9]\d{0,14}),(0|-?[1-9]\d{0,14}),[a-z-]+$/;

export function placementToString(value: unknown): string {
  if (typeof value === 'string' && WRITTEN.test(value)) return value;
  const placement = parsePlacementValue(value);
  if (typeof placement === 'string') return fromText(placement);
  if (!isRecord(placement)) return DEFAULT_TEXT;
  const { x, y, left, bottom, origin } = placement;
  if (x !== undefined && y !== undefined) return written(x, y, asText(origin || undefined) || 'bottom-left');
  if (left !== undefined && bottom !== undefined) return written(left, bottom, 'bottom-left');
  return DEFAULT_TEXT;
}

function fromText(text: string): string {
  const [x, y, origin] = text.split(',', 3);
  if (y === undefined) return DEFAULT_TEXT;
  return written(x, y, (origin || 'bottom-left').trim().replace(QUOTES_AT_END, ''));
}

function written(x: unknown, y: unknown, origin: string): string {
  return [...[x, y].map(coordinate), origin].join(',');
}

function coordinate(value: unknown): number {
  const number = numericReading(value);
  return Number.isFinite(number) ? number : DEFAULT.left;
}

export function placementToDbValue(value: unknown): string {
  const placement = parsePlacementValue(value);
  return typeof placement === 'string' ? placement : JSON.stringify(placement);
}

/** The one stored form of a stored placement. */
export function normalizePlacementDbValue(stored: string | null): string {
  return placementToDbValue(isNothing(stored) ? DEFAULT : stored);
}
