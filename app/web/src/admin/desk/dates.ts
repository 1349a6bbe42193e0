/*
 * Writes stored times for the reader, in the browser's own locale: as a date, or as an age when
 * they are less than a day old.
 */
import { parseStoredTime } from '../../../../shared/storedTime.ts';

const MINUTE = 60_000;
const HOUR = 60 * MINUTE;
const DAY = 24 * HOUR;

export function formatDate(
  stored: string | null | undefined,
  options: Intl.DateTimeFormatOptions = { dateStyle: 'medium', timeStyle: 'short' },
): string {
  const time = parseStoredTime(stored);
  // Text that can't be read as a time is shown as it stands.
  return time === null ? stored || '—' : new Intl.DateTimeFormat(undefined, options).format(time);
}

/** "12m", "3h" or "28 Dec". */
export function formatRelativeDate(stored: string | null | undefined): string {
  const time = parseStoredTime(stored);
  const age = Date.now() - (time ?? 0);
  if (time === null || age < 0 || age >= DAY) return formatDate(stored, { month: 'short', day: 'numeric' });
  // Ten seconds round to 0 but show as "1m"; 90 minutes show as "2h".
  return age < HOUR ? `${Math.max(1, Math.round(age / MINUTE))}m` : `${Math.round(age / HOUR)}h`;
}
