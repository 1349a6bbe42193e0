/*
 * Turns any reported value into a complete entry: missing or unusable fields get defaults, and the
 * descriptive texts are cut to fixed lengths. The details are walked recursively with limits on
 * depth, list length and member count, and members whose key matches the secret pattern are
 * replaced without being looked into.
 */
import { DIAGNOSTIC_LEVELS, type DiagnosticEntry } from '../../../shared/diagnostics.ts';
import type { Unread } from '../../../shared/looseValues.ts';
import { recordOf } from '../../utils/looseValues.ts';

const NAMES_A_SECRET = /token|password|secret|authorization|cookie/i;
const MAX_DEPTH = 3;

/**
 * Keeps generated ids apart when several entries are made in the same millisecond.
 */
let lastNumber = 0;

/** Makes an entry from whatever somebody reports. */
export function normalizeDiagnosticEntry(input: unknown): DiagnosticEntry {
  const given: Unread<DiagnosticEntry> = recordOf(input);
  const level = DIAGNOSTIC_LEVELS.find((known) => known === String(given.level).toLowerCase()) ?? 'info';
  // Any falsy value takes the fallback, so 0 or false counts as not given.
  const text = (value: unknown, length: number, otherwise = '') => String(value || otherwise).slice(0, length);
  return {
    id: given.id ? String(given.id) : `${Date.now()}-${++lastNumber}`,
    timestamp: /^\d{4}-\d{2}-\d{2}T/.test(String(given.timestamp)) ? String(given.timestamp) : new Date().toISOString(),
    level,
    area: text(given.area, 80, 'Torva'),
    code: text(given.code, 100),
    title: text(given.title, 160, level === 'error' ? 'Operation failed' : 'Diagnostic event'),
    message: text(given.message, 1200),
    suggestion: text(given.suggestion, 800),
    details: normalizeDiagnosticDetails(given.details, 0),
  };
}

function normalizeDiagnosticDetails(value: unknown, depth: number): unknown {
  if (value === undefined || value === null) return null;
  // Lists and objects both add a level. Stopping here also ends the walk through a value that
  // contains itself.
  if (depth > MAX_DEPTH) return typeof value === 'object' ? '[…]' : String(value).slice(0, 500);
  if (typeof value === 'string') return value.slice(0, 1000);
  if (typeof value === 'number' || typeof value === 'boolean') return value;
  // Elements beyond the twentieth are dropped without a mark.
  if (Array.isArray(value)) return value.slice(0, 20).map((element) => normalizeDiagnosticDetails(element, depth + 1));
  if (typeof value !== 'object') return String(value).slice(0, 500);
  return Object.fromEntries(
    Object.entries(value)
      .slice(0, 30)
      .map(([key, member]) => [
        key,
        NAMES_A_SECRET.test(key) ? '[hidden]' : normalizeDiagnosticDetails(member, depth + 1),
      ]),
  );
}
