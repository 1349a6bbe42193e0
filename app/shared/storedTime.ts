const SQLITE_UTC = /^(\d{4}-\d{2}-\d{2}) (\d{2}:\d{2}:\d{2}(?:\.\d+)?)$/;

/** Milliseconds of a stored time, either SQLite's UTC text or ISO text; null when it is neither. */
export function parseStoredTime(text: string | null | undefined): number | null {
  if (!text) return null;
  const sqlite = SQLITE_UTC.exec(text);
  const time = Date.parse(sqlite ? `${sqlite[1]}T${sqlite[2]}Z` : text);
  return Number.isNaN(time) ? null : time;
}
