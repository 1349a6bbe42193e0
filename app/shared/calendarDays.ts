const DAY_MS = 24 * 60 * 60 * 1000;

/** The day that a text names as YYYY-MM-DD, or null when the calendar has no such day. */
export function normalizeDateKey(value: unknown): string | null {
  const key = typeof value === 'string' ? value.trim() : '';
  return /^\d{4}-\d{2}-\d{2}$/.test(key) && addDaysToDateKey(key, 0) === key ? key : null;
}

/** The day on this computer's own calendar. */
export function formatDateKeyFromDate(date: Date): string {
  const [year, month, day] = [date.getFullYear(), date.getMonth() + 1, date.getDate()];
  return [String(year).padStart(4, '0'), ...[month, day].map((part) => String(part).padStart(2, '0'))].join('-');
}

export function addDaysToDateKey(dateKey: string, days: number): string {
  const time = Date.parse(`${dateKey}T00:00:00Z`) + days * DAY_MS;
  return Number.isNaN(time) ? '' : new Date(time).toISOString().split('T')[0]!;
}

export const daysBetween = (from: string, to: string) => (Date.parse(to) - Date.parse(from)) / DAY_MS;

export function parseTimeString(value: unknown): string | null {
  const time = typeof value === 'string' ? value.trim() : '';
  return /^([01]\d|2[0-3]):[0-5]\d$/.test(time) ? time : null;
}

export function timeStringToMinutes(value: unknown): number | null {
  const [hours, minutes] = parseTimeString(value)?.split(':') ?? [];
  return hours === undefined ? null : Number(hours) * 60 + Number(minutes);
}

/** The day on which a booking ends: the one asked for, or the next one when its times run past midnight. */
export function resolveSchedulerEndDateKey(
  dateKey: string,
  startTime: string | null,
  endTime: string | null,
  rawEndDateKey: unknown,
): string {
  const asked = normalizeDateKey(rawEndDateKey);
  if (asked) return asked < dateKey ? dateKey : asked;
  const [start, end] = [timeStringToMinutes(startTime), timeStringToMinutes(endTime)];
  return start !== null && end !== null && end <= start ? addDaysToDateKey(dateKey, 1) : dateKey;
}

interface Span {
  dateKey: string;
  startTime: string | null;
  endDateKey?: string;
  endTime: string | null;
}

/** Where a booking ends that begins on another day now, or at another time. Undefined where its times alone say it. */
export function keptEndDateKey({ dateKey, startTime, endDateKey, endTime }: Span, newDateKey: string) {
  if (!endDateKey || endDateKey === resolveSchedulerEndDateKey(dateKey, startTime, endTime, null)) return undefined;
  return addDaysToDateKey(newDateKey, daysBetween(dateKey, endDateKey));
}
