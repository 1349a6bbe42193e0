/** Rundowns, the scheduler and HTTP data sources. */
export const rundownTables = `
CREATE TABLE IF NOT EXISTS playlists (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  user_id INTEGER NOT NULL REFERENCES users(id) ON DELETE CASCADE,
  name TEXT NOT NULL,
  description TEXT,
  created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  updated_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  news_suite_palette TEXT,
  bytes INTEGER NOT NULL DEFAULT 0
);

CREATE TABLE IF NOT EXISTS playlist_items (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  playlist_id INTEGER NOT NULL REFERENCES playlists(id) ON DELETE CASCADE,
  item_id INTEGER NOT NULL,
  template TEXT DEFAULT 'lower-third.html',
  placement TEXT,
  render_target INTEGER DEFAULT 1,
  duration INTEGER DEFAULT 5,
  fields TEXT DEFAULT 'f0,f1',
  pool_id INTEGER,
  bucket_id TEXT,
  data TEXT,
  position INTEGER,
  created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  updated_at DATETIME DEFAULT CURRENT_TIMESTAMP
);

CREATE TABLE IF NOT EXISTS api_sources (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  team_id INTEGER REFERENCES teams(id) ON DELETE CASCADE,
  user_id INTEGER NOT NULL REFERENCES users(id) ON DELETE CASCADE,
  name TEXT NOT NULL,
  url TEXT NOT NULL,
  auth TEXT,
  config TEXT,
  last_fetched DATETIME,
  created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  updated_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  UNIQUE(team_id, user_id, name)
);

${bookingTable('playlist_hour_schedules')}

CREATE TABLE IF NOT EXISTS playlist_scheduler_settings (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  team_id INTEGER REFERENCES teams(id) ON DELETE CASCADE,
  user_id INTEGER REFERENCES users(id) ON DELETE CASCADE,
  fallback_name TEXT,
  fallback_content_type TEXT,
  fallback_color TEXT,
  fallback_playlist_json TEXT,
  updated_by INTEGER REFERENCES users(id) ON DELETE SET NULL,
  created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  updated_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  UNIQUE(team_id),
  UNIQUE(user_id)
);
`;

/** The scheduler's bookings; a rebuild of the table makes the new one under another name first. */
export function bookingTable(name: string): string {
  // The name goes into the SQL as it is, without quotes, so it has to be a plain identifier.
  // `rundownTables` already calls this function further up, which works because a function
  // declaration is hoisted; a `const` arrow function here would throw while the module loads. The
  // CHECK lets `slot` be 0 to 47 and refuses -1 or 48. Nothing makes owner, `date_key` and `slot`
  // unique, so several bookings can share a slot. Deleting a team or user deletes its bookings,
  // while deleting the last editor just empties `updated_by`.
  return `
CREATE TABLE IF NOT EXISTS ${name} (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  team_id INTEGER REFERENCES teams(id) ON DELETE CASCADE,
  user_id INTEGER REFERENCES users(id) ON DELETE CASCADE,
  date_key TEXT NOT NULL,
  slot INTEGER NOT NULL CHECK(slot >= 0 AND slot <= 47),
  start_time TEXT,
  end_date_key TEXT,
  end_time TEXT,
  name TEXT,
  content_type TEXT,
  event_status TEXT DEFAULT 'new',
  color TEXT,
  loop INTEGER DEFAULT 0,
  playlist_json TEXT NOT NULL,
  notes TEXT,
  production_info_json TEXT,
  team_roles_json TEXT,
  studio_plan_json TEXT,
  updated_by INTEGER REFERENCES users(id) ON DELETE SET NULL,
  created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  updated_at DATETIME DEFAULT CURRENT_TIMESTAMP
);`;
}

/**
 * These statements need the tables to exist, so they run after `rundownTables`. SQLite makes no
 * index for a foreign key by itself: without one, deleting a user or team would scan each
 * referring table for rows to delete or empty. An index on owner, `date_key` and `slot` finds one
 * owner's day with its slots in order, but doesn't help a search by date alone. The partial index
 * leaves out bookings without an editor and still serves `updated_by = ?`. Dropping a table drops
 * its indexes, so a rebuild of the bookings has to run these again.
 */
export const rundownIndexes = `
CREATE INDEX IF NOT EXISTS idx_playlists_user ON playlists(user_id);
CREATE INDEX IF NOT EXISTS idx_playlist_items_playlist ON playlist_items(playlist_id);
CREATE INDEX IF NOT EXISTS idx_playlist_items_item_id ON playlist_items(item_id);
CREATE INDEX IF NOT EXISTS idx_api_sources_team ON api_sources(team_id);
CREATE INDEX IF NOT EXISTS idx_api_sources_user ON api_sources(user_id);
CREATE INDEX IF NOT EXISTS idx_playlist_hour_schedules_team_date ON playlist_hour_schedules(team_id, date_key, slot);
CREATE INDEX IF NOT EXISTS idx_playlist_hour_schedules_user_date ON playlist_hour_schedules(user_id, date_key, slot);
CREATE INDEX IF NOT EXISTS idx_playlist_hour_schedules_editor ON playlist_hour_schedules(updated_by)
  WHERE updated_by IS NOT NULL;
CREATE INDEX IF NOT EXISTS idx_playlist_scheduler_settings_editor ON playlist_scheduler_settings(updated_by);
CREATE INDEX IF NOT EXISTS idx_playlist_scheduler_settings_team ON playlist_scheduler_settings(team_id);
CREATE INDEX IF NOT EXISTS idx_playlist_scheduler_settings_user ON playlist_scheduler_settings(user_id);
`;
