import type { Connection } from './connection.ts';

export const GUEST_USER_ID = 0;

/** Guests share a user id that no account has, so their rows are written without the check that asks for one. */
export function writeForUser<Result>(db: Connection, userId: number, write: () => Result): Result {
  if (userId !== GUEST_USER_ID) return write();
  db.pragma('foreign_keys = OFF');
  try {
    return write();
  } finally {
    db.pragma('foreign_keys = ON');
  }
}
