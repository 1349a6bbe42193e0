import { hashSync } from 'bcrypt';
import { isDesktopRuntime } from '../config/runtime.ts';
import { isEmailAddress } from '../utils/emailAddress.ts';
import type { Connection } from './connection.ts';
import { createPersonalTeam, ENTERED_LAST, newToken } from './personalTeam.ts';

/** Render pages and integrations find an account by its token. */
export function generateRenderTokens(db: Connection): void {
  for (const id of rowsWithout(db, 'users', 'render_token')) {
    db.prepare('UPDATE users SET render_token = ? WHERE id = ?').run(newToken(), id);
    console.log(`[Database] Generated render token for user ${id}`);
  }
}

/** The token names a team's render room. */
export function generateTeamBroadcastTokens(db: Connection): void {
  for (const id of rowsWithout(db, 'teams', 'broadcast_token')) {
    db.prepare('UPDATE teams SET broadcast_token = ? WHERE id = ?').run(newToken(), id);
    console.log(`[Database] Generated broadcast token for team ${id}`);
  }
}

function rowsWithout(db: Connection, table: 'users' | 'teams', column: string): number[] {
  return db.prepare<[], number>(`SELECT id FROM ${table} WHERE ${column} IS NULL`).pluck().all();
}

interface TeamlessAccount {
  id: number;
  name: string | null;
  email: string;
}

/** Whose team was deleted, or is no longer his, works in the one that he entered last. */
export function returnToTeams(db: Connection): void {
  const enteredLast = `SELECT team_id FROM team_members WHERE user_id = users.id AND ${ENTERED_LAST}`;
  const isIn = 'SELECT 1 FROM team_members WHERE team_id = active_team_id AND user_id = users.id';
  db.prepare(`UPDATE users SET active_team_id = (${enteredLast}) WHERE NOT EXISTS (${isIn})`).run();
}

/** Templates, settings, sources and bookings hang on an account's active team, so everybody has one. */
export function createPersonalTeams(db: Connection): void {
  const accounts = db.prepare<[], TeamlessAccount>('SELECT id, name, email FROM users WHERE active_team_id IS NULL');
  for (const account of accounts.all()) {
    const team = db.transaction(() => createPersonalTeam(db, account))();
    console.log(`[Database] Created personal team ${team} with broadcast token for user ${account.id}`);
  }
}

/** Takes the first administrator from the settings; once there is one they are no longer read. */
export function createDefaultAdmin(db: Connection): void {
  if (db.prepare('SELECT 1 FROM users WHERE is_admin = 1').get()) return;
  const email = (process.env.ADMIN_EMAIL ?? '').trim().toLowerCase();
  const password = process.env.ADMIN_PASSWORD ?? '';
  if (!email || !password) {
    if (!isDesktopRuntime())
      console.warn('[Database] No admin exists. Set ADMIN_EMAIL and ADMIN_PASSWORD before first start.');
    return;
  }
  if (!isEmailAddress(email)) throw new Error('ADMIN_EMAIL must contain a valid email address');
  if (password.length < 12) throw new Error('ADMIN_PASSWORD must be at least 12 characters');
  if (db.prepare('SELECT 1 FROM users WHERE lower(email) = ?').get(email)) {
    throw new Error('ADMIN_EMAIL already belongs to a non-admin user');
  }
  db.prepare("INSERT INTO users (email, password_hash, name, is_admin) VALUES (?, ?, 'Admin', 1)").run(
    email,
    hashSync(password, 12),
  );
  console.log(`[Database] Bootstrapped admin user: ${email}`);
}
