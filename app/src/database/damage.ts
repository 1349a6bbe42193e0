import { existsSync, rmSync, writeFileSync } from 'node:fs';
import { codeOf, messageOf, ServiceError } from '../utils/errors.ts';
import type { Connection } from './connection.ts';

/** Whether the file itself is at fault, and not what was asked of it. */
export const isDamage = (error: unknown): boolean => /^SQLITE_(CORRUPT|NOTADB)/.test(codeOf(error) ?? '');

/** What SQLite says names neither the file nor a way out. */
export function withAdvice(error: unknown, path: string): unknown {
  const told = (message: string) => new ServiceError(message, { code: codeOf(error), cause: error });
  if (codeOf(error) === 'SQLITE_BUSY') return told(`Another program holds the database ${path}`);
  if (/^SQLITE_(CANTOPEN|READONLY|PERM)/.test(codeOf(error) ?? ''))
    return told(`Torva can't write the database ${path}, or its folder: ${messageOf(error)}`);
  if (!isDamage(error)) return error;
  const way = `Put a backup in its place, or what "sqlite3 ${path} .recover" can read, and start again.`;
  return told(`The database ${path} is damaged: ${messageOf(error)}. ${way}`);
}

/** A damaged file may open without an error: a mark beside it has the next start look closer. */
const markOf = (path: string) => `${path}.damaged`;

export const isMarked = (path: string): boolean => existsSync(markOf(path));
export const removeMark = (path: string): void => rmSync(markOf(path), { force: true });

function mark(path: string, error: unknown): void {
  if (isMarked(path)) return;
  console.error(`[Database] ${path} is damaged: ${messageOf(error)}. The next start mends it, or says what to do.`);
  try {
    writeFileSync(markOf(path), messageOf(error));
  } catch (failure) {
    console.error(`[Database] No mark was left beside it: ${messageOf(failure)}`);
  }
}

/** Fails as a statement would that meets the damage. */
export function lookCloser(db: Connection): void {
  const found = db.pragma('integrity_check(1)', { simple: true });
  if (found !== 'ok') throw new ServiceError(String(found), { code: 'SQLITE_CORRUPT' });
}

/** From now on no statement meets damage without a mark. */
export function watchForDamage(db: Connection): void {
  const compile = db.prepare.bind(db);
  db.prepare = ((sql: string) => {
    const statement = compile(sql);
    for (const step of ['run', 'get', 'all'] as const) {
      const take = statement[step].bind(statement) as (...values: unknown[]) => never;
      statement[step] = (...values: unknown[]) => {
        try {
          return take(...values);
        } catch (error) {
          if (isDamage(error)) mark(db.name, error);
          throw error;
        }
      };
    }
    return statement;
  }) as Connection['prepare'];
}
