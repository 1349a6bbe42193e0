import { copyFileSync, linkSync, renameSync, rmSync } from 'node:fs';
import Database from 'better-sqlite3';
import { asideNameOf, isFile } from '../utils/files/onDisk.ts';
import type { Connection } from './connection.ts';
import { isDamage } from './damage.ts';
import { GUEST_USER_ID } from './guestRows.ts';
import { areas, tables } from './schema/index.ts';

export interface Rescue {
  keptAs: string;
  /** Of what something is missing; null: nothing could be read. */
  missing: string[] | null;
}

/** Puts a new database with all that can still be read in the place of a damaged one, which is kept beside it. */
export function rescue(path: string): Rescue {
  const copy = `${path}.rescued`;
  rmSync(copy, { force: true }); // of an attempt that was cut off
  const missing = copyReadable(path, copy);
  const keptAs = asideNameOf(path);
  keepAlso(path, keptAs);
  // the log of the old file would be taken for that of the new one
  if (isFile(`${path}-wal`)) renameSync(`${path}-wal`, `${keptAs}-wal`);
  rmSync(`${path}-shm`, { force: true });
  renameSync(copy, path);
  return { keptAs, missing };
}

/** At no moment is there no database: a start that is cut off begins again with the damaged one. */
function keepAlso(path: string, name: string): void {
  try {
    linkSync(path, name);
  } catch {
    copyFileSync(path, name); // not every disk knows two names for a file
  }
}

function copyReadable(path: string, copy: string): Rescue['missing'] {
  const fresh = new Database(copy);
  const damaged = new Database(path, { readonly: true });
  try {
    damaged.unsafeMode().pragma('writable_schema = ON'); // opens what was cut off, too
    fresh.pragma('foreign_keys = OFF');
    return fresh.transaction(() => copyTables(damaged, fresh))();
  } catch (error) {
    if (!isDamage(error)) throw error;
    return null;
  } finally {
    damaged.close();
    fresh.close();
  }
}

interface Table {
  name: string;
  sql: string;
}

/** The areas of which something is missing. */
function copyTables(damaged: Connection, fresh: Connection): string[] {
  const found = damaged
    .prepare<[], Table>("SELECT name, sql FROM sqlite_master WHERE type = 'table' AND name NOT LIKE 'sqlite_%'")
    .all();
  const copied = found.filter((table) => isMade(fresh, table));
  const broken = copied.filter((table) => !copyRows(damaged, fresh, table)).map(({ name }) => name);
  fresh.exec(tables);
  const isWhole = (name: string) => copied.some((table) => table.name === name) && !broken.includes(name);
  keepCounts(damaged, fresh);
  broken.push(...removeOrphans(fresh));
  return Object.keys(areas).filter((area) => !areas[area]!.every(isWhole));
}

function isMade(fresh: Connection, { sql }: Table): boolean {
  try {
    fresh.exec(sql);
    return true;
  } catch {
    return false; // its words are damaged
  }
}

/** False when some may be missing. */
function copyRows(damaged: Connection, fresh: Connection, { name }: Table): boolean {
  const columns = fresh.pragma(`table_info("${name}")`) as unknown[];
  const insert = fresh.prepare(`INSERT OR IGNORE INTO "${name}" VALUES (${columns.map(() => '?')})`);
  const rows = damaged
    .prepare<[bigint], [bigint, ...unknown[]]>(`SELECT rowid, * FROM "${name}" WHERE rowid >= ? ORDER BY rowid`)
    .raw()
    .safeIntegers();
  let isWhole = true;
  for (let next = 0n; next < NO_ROW; ) {
    try {
      for (const [row, ...values] of rows.iterate(next)) {
        next = row + 1n;
        if (insert.run(values).changes === 0) isWhole = false;
      }
      return isWhole;
    } catch (error) {
      if (!isDamage(error)) throw error;
      isWhole = false;
      next = nextReadable(rows, next);
    }
  }
  return isWhole;
}

/** Beyond all numbers. */
const NO_ROW = 2n ** 62n;

/** The first number behind a damaged place from which rows can be read again. */
function nextReadable(rows: Database.Statement<[bigint]>, damaged: bigint): bigint {
  const isReadable = (row: bigint) => {
    try {
      rows.get(row);
      return true;
    } catch (error) {
      if (isDamage(error)) return false;
      throw error;
    }
  };
  let step = 1n;
  for (; !isReadable(damaged + step); step *= 2n) if (step === NO_ROW) return NO_ROW;
  let [bad, good] = [damaged + step / 2n, damaged + step];
  while (good - bad > 1n) {
    const middle = (bad + good) / 2n;
    if (isReadable(middle)) good = middle;
    else bad = middle;
  }
  return good;
}

/** No number is given twice: old sessions and addresses may still name it. */
function keepCounts(damaged: Connection, fresh: Connection): void {
  try {
    const counts = damaged.prepare<[], { name: string; seq: number }>('SELECT name, seq FROM sqlite_sequence').all();
    for (const { name, seq } of counts) {
      fresh.prepare('DELETE FROM sqlite_sequence WHERE name = ?').run(name);
      fresh.prepare('INSERT INTO sqlite_sequence (name, seq) VALUES (?, ?)').run(name, seq);
    }
  } catch (error) {
    if (!isDamage(error)) throw error;
  }
}

interface Orphan {
  table: string;
  rowid: number;
  parent: string;
  fkid: number;
}

/** What hangs on a row that is gone leaves as if that had been deleted. Gives the tables that lost something. */
function removeOrphans(db: Connection): string[] {
  const tables = new Set<string>();
  for (;;) {
    const orphans = (db.pragma('foreign_key_check') as Orphan[]).filter((orphan) => remove(db, orphan));
    if (orphans.length === 0) return [...tables];
    for (const { table } of orphans) tables.add(table);
  }
}

/** False for what a guest owns: guests have no row. */
function remove(db: Connection, { table, rowid, parent, fkid }: Orphan): boolean {
  const keys = db.pragma(`foreign_key_list("${table}")`) as { id: number; from: string; on_delete: string }[];
  const { from, on_delete: action } = keys.find(({ id }) => id === fkid)!;
  const named = db.prepare(`SELECT "${from}" FROM "${table}" WHERE rowid = ?`).pluck().get(rowid);
  if (parent === 'users' && named === GUEST_USER_ID) return false;
  if (action === 'SET NULL') db.prepare(`UPDATE "${table}" SET "${from}" = NULL WHERE rowid = ?`).run(rowid);
  else db.prepare(`DELETE FROM "${table}" WHERE rowid = ?`).run(rowid);
  return true;
}
