/** Media sources, the media library and the catalog. */
export const mediaTables = `
CREATE TABLE IF NOT EXISTS tricaster_connections (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  team_id INTEGER REFERENCES teams(id) ON DELETE CASCADE,
  user_id INTEGER NOT NULL REFERENCES users(id) ON DELETE CASCADE,
  name TEXT NOT NULL,
  url TEXT NOT NULL,
  auth TEXT,
  source_type TEXT DEFAULT 'tricaster',
  target_ddr TEXT DEFAULT 'ddr1',
  show_on_switcher INTEGER DEFAULT 0,
  use_tricaster_media_player INTEGER DEFAULT 1,
  use_ndi_video INTEGER DEFAULT 0,
  chosen_elsewhere INTEGER NOT NULL DEFAULT 0,
  last_connected DATETIME,
  created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  updated_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  UNIQUE(team_id, user_id, name)
);

CREATE TABLE IF NOT EXISTS tricaster_media_library_items (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  media_id TEXT,
  team_id INTEGER REFERENCES teams(id) ON DELETE CASCADE,
  user_id INTEGER NOT NULL REFERENCES users(id) ON DELETE CASCADE,
  connection_id INTEGER NOT NULL REFERENCES tricaster_connections(id) ON DELETE CASCADE,
  path TEXT NOT NULL,
  name TEXT,
  virtual_folder TEXT DEFAULT '',
  tags TEXT DEFAULT '[]',
  source TEXT DEFAULT 'discovered',
  size INTEGER,
  mime_type TEXT,
  duration REAL,
  created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  updated_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  uploaded_at DATETIME
);

CREATE TABLE IF NOT EXISTS tricaster_media_library_folders (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  team_id INTEGER REFERENCES teams(id) ON DELETE CASCADE,
  user_id INTEGER NOT NULL REFERENCES users(id) ON DELETE CASCADE,
  name TEXT NOT NULL,
  created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  updated_at DATETIME DEFAULT CURRENT_TIMESTAMP
);

CREATE TABLE IF NOT EXISTS media_catalog_items (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  media_id TEXT NOT NULL,
  user_id INTEGER NOT NULL REFERENCES users(id) ON DELETE CASCADE,
  team_id INTEGER REFERENCES teams(id) ON DELETE CASCADE,
  team_scope INTEGER NOT NULL DEFAULT 0, -- 0 for the personal scope: NULLs would never collide
  name TEXT NOT NULL,
  relative_path TEXT NOT NULL,
  absolute_path TEXT,
  virtual_folder TEXT DEFAULT '',
  media_type TEXT NOT NULL DEFAULT 'media',
  mime_type TEXT DEFAULT 'application/octet-stream',
  size INTEGER DEFAULT 0,
  duration REAL,
  width INTEGER,
  height INTEGER,
  hash TEXT,
  tags TEXT NOT NULL DEFAULT '[]',
  favorite INTEGER NOT NULL DEFAULT 0,
  source TEXT NOT NULL DEFAULT 'media_pool',
  status TEXT NOT NULL DEFAULT 'ready',
  modified_at DATETIME,
  indexed_at DATETIME,
  created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  updated_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  UNIQUE(user_id, team_scope, source, relative_path)
);

-- A shared listing outlives the account that shared it, so its owner is no foreign key.
CREATE TABLE IF NOT EXISTS media_catalog_shared_items (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  scope_key TEXT NOT NULL,
  team_id INTEGER REFERENCES teams(id) ON DELETE CASCADE,
  owner_user_id INTEGER NOT NULL,
  source_key TEXT NOT NULL,
  source_type TEXT NOT NULL,
  source_name TEXT NOT NULL,
  media_id TEXT NOT NULL,
  name TEXT NOT NULL,
  relative_path TEXT NOT NULL,
  virtual_folder TEXT NOT NULL DEFAULT '',
  media_type TEXT NOT NULL DEFAULT 'media',
  mime_type TEXT DEFAULT 'application/octet-stream',
  size INTEGER DEFAULT 0,
  duration REAL,
  tags TEXT NOT NULL DEFAULT '[]',
  favorite INTEGER NOT NULL DEFAULT 0,
  status TEXT NOT NULL DEFAULT 'ready',
  indexed_at DATETIME,
  created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  updated_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  UNIQUE(scope_key, source_key, relative_path)
);

CREATE TABLE IF NOT EXISTS media_catalog_shared_folders (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  scope_key TEXT NOT NULL,
  source_key TEXT NOT NULL,
  folder_path TEXT NOT NULL,
  updated_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  UNIQUE(scope_key, source_key, folder_path)
);
`;

/**
 * The order of columns decides what an index can find: one on `(user_id, team_id)` serves a search
 * by user, or by user and team, but not by team alone, hence the separate team indexes. Likewise
 * the `UNIQUE` of `media_catalog_items` begins with `user_id`, so finding a path within a source
 * across accounts needs the index on `(source, relative_path)`. Where a team index has `WHERE
 * team_id IS NOT NULL`, personal rows take no space in it, and the cascade's search for one team
 * id can still use it. The `media_id` indexes aren't unique, so several rows may share a value.
 */
export const mediaIndexes = `
CREATE INDEX IF NOT EXISTS idx_tricaster_connections_team ON tricaster_connections(team_id);
CREATE INDEX IF NOT EXISTS idx_tricaster_connections_user ON tricaster_connections(user_id);
CREATE INDEX IF NOT EXISTS idx_tricaster_media_library_user ON tricaster_media_library_items(user_id, team_id);
CREATE INDEX IF NOT EXISTS idx_tricaster_media_library_connection ON tricaster_media_library_items(connection_id);
CREATE INDEX IF NOT EXISTS idx_tricaster_media_library_path ON tricaster_media_library_items(connection_id, path);
CREATE INDEX IF NOT EXISTS idx_tricaster_media_library_media_id ON tricaster_media_library_items(media_id);
CREATE INDEX IF NOT EXISTS idx_tricaster_media_library_folders_user ON tricaster_media_library_folders(user_id, team_id);
CREATE INDEX IF NOT EXISTS idx_media_catalog_scope ON media_catalog_items(user_id, team_scope, media_type);
CREATE INDEX IF NOT EXISTS idx_media_catalog_media_id ON media_catalog_items(media_id);
CREATE INDEX IF NOT EXISTS idx_media_catalog_path ON media_catalog_items(source, relative_path);
CREATE INDEX IF NOT EXISTS idx_media_catalog_shared_scope ON media_catalog_shared_items(scope_key, source_key, media_type);
CREATE INDEX IF NOT EXISTS idx_media_catalog_shared_folders_scope ON media_catalog_shared_folders(scope_key, source_key);
-- A team that is deleted takes its clips along; without these every clip would be looked at.
CREATE INDEX IF NOT EXISTS idx_tricaster_media_library_team ON tricaster_media_library_items(team_id) WHERE team_id IS NOT NULL;
CREATE INDEX IF NOT EXISTS idx_tricaster_media_library_folders_team ON tricaster_media_library_folders(team_id);
CREATE INDEX IF NOT EXISTS idx_media_catalog_team ON media_catalog_items(team_id) WHERE team_id IS NOT NULL;
CREATE INDEX IF NOT EXISTS idx_media_catalog_shared_team ON media_catalog_shared_items(team_id) WHERE team_id IS NOT NULL;
`;
