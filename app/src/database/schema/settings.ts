/** Settings, logos, field suggestions and template buckets. */
export const settingsTables = `
CREATE TABLE IF NOT EXISTS user_settings (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  user_id INTEGER NOT NULL REFERENCES users(id) ON DELETE CASCADE,
  setting_key TEXT NOT NULL,
  setting_value TEXT,
  updated_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  UNIQUE(user_id, setting_key)
);

CREATE TABLE IF NOT EXISTS team_settings (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  team_id INTEGER NOT NULL REFERENCES teams(id) ON DELETE CASCADE,
  setting_key TEXT NOT NULL,
  setting_value TEXT,
  updated_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  UNIQUE(team_id, setting_key)
);

CREATE TABLE IF NOT EXISTS user_logos (
  user_id INTEGER NOT NULL REFERENCES users(id) ON DELETE CASCADE,
  logo_type TEXT NOT NULL CHECK(logo_type IN ('white', 'rgb')),
  data BLOB NOT NULL,
  mime_type TEXT NOT NULL DEFAULT 'image/png',
  updated_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  PRIMARY KEY (user_id, logo_type)
);

CREATE TABLE IF NOT EXISTS user_field_suggestions (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  user_id INTEGER NOT NULL REFERENCES users(id) ON DELETE CASCADE,
  template TEXT NOT NULL,
  field_name TEXT NOT NULL,
  suggestion_text TEXT NOT NULL,
  created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  updated_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  UNIQUE(user_id, template, field_name)
);

CREATE TABLE IF NOT EXISTS template_buckets (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  name TEXT NOT NULL,
  is_global INTEGER DEFAULT 1,
  user_id INTEGER REFERENCES users(id) ON DELETE CASCADE,
  sort_order INTEGER DEFAULT 0,
  is_visible INTEGER DEFAULT 1,
  created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  updated_at DATETIME DEFAULT CURRENT_TIMESTAMP
);

CREATE TABLE IF NOT EXISTS template_bucket_assignments (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  template_filename TEXT NOT NULL,
  bucket_id INTEGER NOT NULL REFERENCES template_buckets(id) ON DELETE CASCADE,
  user_id INTEGER REFERENCES users(id) ON DELETE CASCADE,
  sort_order INTEGER DEFAULT 0,
  created_at DATETIME DEFAULT CURRENT_TIMESTAMP
);
`;

/**
 * Run these after `settingsTables`, because an index can't be made on a missing table. Those on
 * owners and buckets keep cascades from scanning whole tables. A deleted user takes his own
 * buckets along, and each of these takes its assignments, even those that carry another `user_id`.
 * `template_filename` refers to no table; its index finds a template's assignments across buckets
 * and users. The index on user and template finds all suggestions for one template's fields. IF
 * NOT EXISTS looks at the name alone: an index whose columns change under the same name stays as
 * it was in databases that have it.
 */
export const settingsIndexes = `
CREATE INDEX IF NOT EXISTS idx_user_settings_user ON user_settings(user_id);
CREATE INDEX IF NOT EXISTS idx_team_settings_team ON team_settings(team_id);
CREATE INDEX IF NOT EXISTS idx_user_logos_user ON user_logos(user_id);
CREATE INDEX IF NOT EXISTS idx_field_suggestions_user ON user_field_suggestions(user_id);
CREATE INDEX IF NOT EXISTS idx_field_suggestions_template ON user_field_suggestions(user_id, template);
CREATE INDEX IF NOT EXISTS idx_template_buckets_user ON template_buckets(user_id);
CREATE INDEX IF NOT EXISTS idx_template_bucket_assignments_bucket ON template_bucket_assignments(bucket_id);
CREATE INDEX IF NOT EXISTS idx_template_bucket_assignments_user ON template_bucket_assignments(user_id);
CREATE INDEX IF NOT EXISTS idx_template_bucket_assignments_template ON template_bucket_assignments(template_filename);
`;
