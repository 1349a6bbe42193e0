/*
 * Keeps the logo references of a rundown's start, end and schedule rows alike. One pass over the
 * rows gathers a preset, a second copies from it what a row lacks. Both work on parsed data in
 * memory, so storing the changed rows is up to the caller.
 */
import type { RowData } from './playlistItem.ts';

export const STANDARD_LOGO_TYPES = ['White', 'Rgb'] as const;
const TEMPLATES = new Set(['start/start.html', 'end/end.html', 'broadcastschedule/broadcast schedule.html']);
const REFERENCE = ['MediaId', 'ConnectionId', 'Path', 'Name'] as const;

type LogoType = (typeof STANDARD_LOGO_TYPES)[number];
interface LogoRow {
  template: string | null;
  data: RowData;
}

export function isStandardLogoTemplate(template: unknown): boolean {
  return typeof template === 'string' && TEMPLATES.has(template.toLowerCase());
}

/** The logos that a rundown's rows share: for each variant the last complete reference. */
export function getStandardLogoPresetFromRows(rows: LogoRow[]): RowData {
  const logoRows = rows.filter((row) => isStandardLogoTemplate(row.template));
  const references = STANDARD_LOGO_TYPES.map((type) => {
    // The search runs per type, so White may come from one row and Rgb from another.
    const complete = logoRows.findLast((row) => isComplete(type, row.data));
    return complete && reference(type, complete.data);
  });
  // A type without a complete row is undefined here, which Object.assign skips.
  return Object.assign({}, ...references);
}

/** Gives every logo row the references it lacks; answers the rows whose data changed. */
export function synchronizeStandardLogoRows<Row extends LogoRow>(rows: Row[]): Row[] {
  const preset = getStandardLogoPresetFromRows(rows);
  const shared = STANDARD_LOGO_TYPES.filter((type) => isComplete(type, preset));
  if (shared.length === 0) return [];
  // This filter also writes: logo rows get a new data object, but only those that lacked something
  // are answered.
  return rows.filter((row) => {
    if (!isStandardLogoTemplate(row.template)) return false;
    const missing = shared.filter((type) => !isComplete(type, row.data));
    row.data = Object.assign({ ...row.data }, ...missing.map((type) => reference(type, preset)));
    return missing.length > 0;
  });
}

function reference(type: LogoType, data: RowData): RowData {
  const keys = REFERENCE.map((part) => `standardLogo${type}${part}`);
  return Object.fromEntries(keys.map((key) => [key, data[key] || '']));
}

function isComplete(type: LogoType, data: RowData): boolean {
  // Name and MediaId may be missing; a row with only one of these two values has its whole
  // reference replaced.
  return Boolean(data[`standardLogo${type}ConnectionId`] && data[`standardLogo${type}Path`]);
}
