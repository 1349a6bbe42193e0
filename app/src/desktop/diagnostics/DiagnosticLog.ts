import { appendFileSync, readFileSync, statSync } from 'node:fs';
import type { DiagnosticEntry } from '../../../shared/diagnostics.ts';
import { replaceFileSync } from '../../utils/files/onDisk.ts';
import { isRecord, parseJson } from '../../utils/looseValues.ts';
import { normalizeDiagnosticEntry } from './normalizeEntry.ts';

const DIAGNOSTIC_ENTRY_LIMIT = 300;
const DIAGNOSTIC_FILE_MAX_BYTES = 2 * 1024 * 1024;
const REPEAT_MS = 2000;
const REMEMBERED_KEYS = 100;
const FORGET_MS = 60_000;

/** The newest entries, in memory and in a file. No trouble with the file ever reaches a caller. */
export class DiagnosticLog {
  private diagnosticEntries: DiagnosticEntry[] = [];
  private readonly recentDiagnosticKeys = new Map<string, number>();

  constructor(private readonly file: string) {}

  getEntries(): DiagnosticEntry[] {
    return [...this.diagnosticEntries];
  }

  loadDiagnosticEntries(): void {
    let text: string;
    try {
      text = readFileSync(this.file, 'utf8');
    } catch {
      return;
    }
    const lines = text.split(/\r?\n/).filter(Boolean).slice(-DIAGNOSTIC_ENTRY_LIMIT);
    this.diagnosticEntries = lines
      .map((line) => parseJson(line, null))
      .filter(isRecord)
      .map(normalizeDiagnosticEntry);
    // A crash left half a line behind: the next entry must not be glued to it.
    if (text && !text.endsWith('\n')) this.persistDiagnosticEntries();
  }

  /** The stored entry; null when it says the same as one of a moment ago. */
  appendDiagnosticEntry(input: unknown): DiagnosticEntry | null {
    const entry = normalizeDiagnosticEntry(input);
    if (this.isRepeated(entry)) return null;
    this.diagnosticEntries = [...this.diagnosticEntries, entry].slice(-DIAGNOSTIC_ENTRY_LIMIT);
    this.store(entry);
    return entry;
  }

  clear(): void {
    this.diagnosticEntries = [];
    this.recentDiagnosticKeys.clear();
    this.persistDiagnosticEntries();
  }

  private isRepeated({ level, area, code, title, message }: DiagnosticEntry): boolean {
    const key = [level, area, code, title, message].join('|');
    const now = Date.now();
    const last = this.recentDiagnosticKeys.get(key);
    if (last !== undefined && Math.abs(now - last) < REPEAT_MS) return true;
    this.recentDiagnosticKeys.set(key, now);
    if (this.recentDiagnosticKeys.size > REMEMBERED_KEYS) this.forgetOldKeys(now);
    return false;
  }

  private forgetOldKeys(now: number): void {
    for (const [key, time] of this.recentDiagnosticKeys) {
      if (Math.abs(now - time) > FORGET_MS) this.recentDiagnosticKeys.delete(key);
    }
  }

  private store(entry: DiagnosticEntry): void {
    try {
      appendFileSync(this.file, lineOf(entry));
      if (statSync(this.file).size > DIAGNOSTIC_FILE_MAX_BYTES) this.persistDiagnosticEntries();
    } catch {
      // the list and the live view go on
    }
  }

  private persistDiagnosticEntries(): void {
    try {
      replaceFileSync(this.file, newestLines(this.diagnosticEntries, DIAGNOSTIC_FILE_MAX_BYTES / 2).join(''));
    } catch {
      // as above
    }
  }
}

/** Leaves room in the file, so that big entries don't make every one of them rewrite it. */
function newestLines(entries: DiagnosticEntry[], maxBytes: number): string[] {
  const lines: string[] = [];
  let room = maxBytes;
  for (const line of entries.map(lineOf).reverse()) {
    room -= Buffer.byteLength(line);
    if (room < 0) break;
    lines.unshift(line);
  }
  return lines;
}

const lineOf = (entry: DiagnosticEntry) => `${JSON.stringify(entry)}\n`;
