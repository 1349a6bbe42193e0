import type { Connection } from './connection.ts';

/** More than the server's questions; only those with a list of values in them come in many forms. */
const MOST = 1000;

/** Compiles each statement once: every request asks the same few questions. */
export function keepStatements(db: Connection): void {
  const kept = new Map<string, ReturnType<Connection['prepare']>>();
  const compile = db.prepare.bind(db);
  db.prepare = ((sql: string) => {
    const known = kept.get(sql);
    if (known) return known;
    if (kept.size === MOST) kept.clear();
    const statement = compile(sql);
    kept.set(sql, statement);
    return statement;
  }) as Connection['prepare'];
}
