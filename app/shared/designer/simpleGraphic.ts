/*
 * Holds the choices and defaults of the short form and turns its loosely typed fields into a clean
 * list. Each entry passes through `readField`, which never fails, and `normalizeFields` then
 * decides what stays.
 */
import { asText, isRecord } from '../looseValues.ts';
import { isFieldName } from './document.ts';

/** A graphic from the short form: one box with a line for each field. */
export interface SimpleGraphic {
  fields: SimpleField[];
  layout: Layout;
  /** Colours as `#rrggbb`. */
  accentColor: string;
  backgroundColor: string;
  textColor: string;
}

export interface SimpleField {
  name: string;
  title: string;
  default: string;
}

export type Layout = (typeof LAYOUTS)[number];

/**
 * The `Layout` type is derived from this list, so a new layout is added here alone.
 */
export const LAYOUTS = ['lower-third', 'center', 'card'] as const;
export const SIMPLE_COLOURS = { accentColor: '#3b82f6', backgroundColor: '#151b24', textColor: '#f2f5f8' } as const;
export const SIMPLE_PLACEMENT = { x: 70, y: 70, origin: 'bottom-left' } as const;
export const SIMPLE_DURATION = 8;
export const MOST_FIELDS = 20;

const FIRST_FIELDS: SimpleField[] = [
  { name: 'title', title: 'Title', default: 'New graphic' },
  { name: 'subtitle', title: 'Subtitle', default: 'Created in Torva' },
];

/** The fields of a form, which may be one text of names separated by commas. */
export function normalizeFields(fields: unknown): SimpleField[] {
  const entries: unknown[] = Array.isArray(fields) ? fields : asText(fields).split(',');
  // A `Map` keeps the order of the form, and the first field of a name wins over later ones.
  const kept = new Map<string, SimpleField>();
  for (const entry of entries) {
    const field = readField(entry);
    if (isFieldName(field.name) && !kept.has(field.name)) kept.set(field.name, field);
    // Counts the kept fields, so invalid entries use up no places.
    if (kept.size === MOST_FIELDS) break;
  }
  // The standard fields are handed out as they are, not copied, so callers must not change them.
  return kept.size ? [...kept.values()] : FIRST_FIELDS;
}

function readField(entry: unknown): SimpleField {
  // A bare text such as `role` is treated as a record with only a name.
  const { name, title, default: standard } = isRecord(entry) ? entry : { name: entry };
  const plainName = asText(name).trim();
  return { name: plainName, title: asText(title) || plainName, default: asText(standard) };
}
