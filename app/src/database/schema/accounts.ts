/** Accounts, teams and friends. */
export const accountTables = `
CREATE TABLE IF NOT EXISTS users (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  email TEXT UNIQUE NOT NULL,
  password_hash TEXT,
  name TEXT,
  is_admin INTEGER DEFAULT 0,
  render_token TEXT UNIQUE,
  created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  last_login DATETIME,
  active_team_id INTEGER REFERENCES teams(id) ON DELETE SET NULL,
  session_round INTEGER NOT NULL DEFAULT 0
);

CREATE TABLE IF NOT EXISTS user_recovery_codes (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  user_id INTEGER NOT NULL REFERENCES users(id) ON DELETE CASCADE,
  code_hash TEXT NOT NULL,
  expires_at DATETIME NOT NULL,
  created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  used_at DATETIME
);

CREATE TABLE IF NOT EXISTS oauth_providers (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  user_id INTEGER NOT NULL REFERENCES users(id) ON DELETE CASCADE,
  provider TEXT NOT NULL,
  provider_user_id TEXT NOT NULL,
  profile_data TEXT,
  access_token TEXT,
  refresh_token TEXT,
  created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  updated_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  UNIQUE(provider, provider_user_id)
);

CREATE TABLE IF NOT EXISTS teams (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  name TEXT NOT NULL,
  created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  updated_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  broadcast_token TEXT
);

CREATE TABLE IF NOT EXISTS friends (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  user_id1 INTEGER NOT NULL REFERENCES users(id) ON DELETE CASCADE,
  user_id2 INTEGER NOT NULL REFERENCES users(id) ON DELETE CASCADE,
  status TEXT NOT NULL CHECK(status IN ('pending', 'accepted')),
  created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  updated_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  UNIQUE(user_id1, user_id2)
);

CREATE TABLE IF NOT EXISTS team_members (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  team_id INTEGER NOT NULL REFERENCES teams(id) ON DELETE CASCADE,
  user_id INTEGER NOT NULL REFERENCES users(id) ON DELETE CASCADE,
  role TEXT NOT NULL CHECK(role IN ('owner', 'admin', 'member')),
  joined_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  entered INTEGER DEFAULT 1,
  UNIQUE(team_id, user_id)
);

CREATE TABLE IF NOT EXISTS team_invitations (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  team_id INTEGER NOT NULL REFERENCES teams(id) ON DELETE CASCADE,
  email TEXT NOT NULL,
  role TEXT NOT NULL CHECK(role IN ('admin', 'member')),
  token TEXT UNIQUE NOT NULL,
  invited_by INTEGER NOT NULL REFERENCES users(id) ON DELETE CASCADE,
  created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  expires_at DATETIME NOT NULL,
  accepted_at DATETIME
);
`;

/**
 * SQLite makes no index for a foreign key by itself, so the ones on `user_id`, `team_id` and
 * `invited_by` let a deletion find its dependent rows without a full scan. An index on an
 * expression serves only queries that write the same one, here `coalesce(created_at, '')`, which
 * sorts rows without a date first in ascending order. `NOCASE` folds only A to Z: it matches
 * `Ann@` with `ann@`, but not `Ö` with `ö`. The partial index therefore holds just the addresses
 * with a character outside space to `~`. `IF NOT EXISTS` compares names alone, so a changed
 * definition needs a new name to reach existing files.
 */
export const accountIndexes = `
CREATE INDEX IF NOT EXISTS idx_user_recovery_codes_user ON user_recovery_codes(user_id);
CREATE INDEX IF NOT EXISTS idx_user_recovery_codes_expires ON user_recovery_codes(expires_at);
CREATE INDEX IF NOT EXISTS idx_team_members_user ON team_members(user_id);
CREATE INDEX IF NOT EXISTS idx_team_members_team ON team_members(team_id);
CREATE INDEX IF NOT EXISTS idx_team_invitations_token ON team_invitations(token);
CREATE INDEX IF NOT EXISTS idx_team_invitations_email ON team_invitations(email);
CREATE INDEX IF NOT EXISTS idx_teams_broadcast_token ON teams(broadcast_token);
CREATE INDEX IF NOT EXISTS idx_teams_created ON teams(coalesce(created_at, ''));
CREATE INDEX IF NOT EXISTS idx_users_created ON users(coalesce(created_at, ''));
CREATE INDEX IF NOT EXISTS idx_users_address ON users(email COLLATE NOCASE);
CREATE INDEX IF NOT EXISTS idx_users_foreign_letters ON users(email) WHERE email GLOB '*[^ -~]*';
-- Every page and every caller with a token is looked up by it, and upgraded files have no other index on it.
CREATE INDEX IF NOT EXISTS idx_users_render_token ON users(render_token);
CREATE INDEX IF NOT EXISTS idx_users_active_team ON users(active_team_id);
CREATE INDEX IF NOT EXISTS idx_oauth_providers_user ON oauth_providers(user_id);
CREATE INDEX IF NOT EXISTS idx_team_invitations_team ON team_invitations(team_id);
CREATE INDEX IF NOT EXISTS idx_team_invitations_inviter ON team_invitations(invited_by);
CREATE INDEX IF NOT EXISTS idx_friends_user1 ON friends(user_id1);
CREATE INDEX IF NOT EXISTS idx_friends_user2 ON friends(user_id2);
`;
