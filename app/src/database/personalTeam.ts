import { randomBytes } from 'node:crypto';
import type { Connection } from './connection.ts';

/** A render token or a broadcast token. */
export const newToken = () => randomBytes(16).toString('hex');

/** Which of its memberships an account entered last by its own doing: anybody may have put it into others. */
export const ENTERED_LAST = 'entered = 1 ORDER BY joined_at DESC, team_members.id DESC LIMIT 1';

/** The team that every account owns from its start and works in first. Call it within a transaction. */
export function createPersonalTeam(
  db: Connection,
  { id, name, email }: { id: number; name: string | null; email: string },
): number {
  const team = db
    .prepare('INSERT INTO teams (name, broadcast_token) VALUES (?, ?)')
    .run(`${name || email}'s Team`, newToken()).lastInsertRowid;
  db.prepare("INSERT INTO team_members (team_id, user_id, role) VALUES (?, ?, 'owner')").run(team, id);
  db.prepare('UPDATE users SET active_team_id = ? WHERE id = ?').run(team, id);
  return Number(team);
}
