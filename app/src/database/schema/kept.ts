/** What accounts and teams can fill with texts of any length: the columns that hold them, and whose rows they are. */
const KEPT = {
  playlists: { texts: [], owners: ['user_id'] },
  playlist_hour_schedules: {
    texts: [
      ...['name', 'content_type', 'color', 'playlist_json', 'notes'],
      ...['production_info_json', 'team_roles_json', 'studio_plan_json'],
    ],
    owners: ['user_id', 'team_id'],
  },
  playlist_scheduler_settings: {
    texts: ['fallback_name', 'fallback_content_type', 'fallback_color', 'fallback_playlist_json'],
    owners: ['user_id', 'team_id'],
  },
  user_settings: { texts: ['setting_value'], owners: ['user_id'] },
  user_logos: { texts: ['data'], owners: ['user_id'] },
  user_field_suggestions: { texts: ['template', 'field_name', 'suggestion_text'], owners: ['user_id'] },
  api_sources: { texts: ['name', 'url', 'auth', 'config'], owners: ['user_id'] },
};

interface Part {
  table: string;
  owner: string;
  /** Of one row, in bytes. */
  size: string;
  index: string;
}

/** Programs that make copies of the database may know no newer function for it. */
const bytesOf = (column: string) => `ifnull(length(CAST(${column} AS BLOB)), 0)`;

export const keptParts: Part[] = Object.entries(KEPT).flatMap(([table, { texts, owners }]) => {
  // A rundown knows the size of its rows, which can be thousands.
  const size = texts.length > 0 ? texts.map(bytesOf).join(' + ') : 'bytes';
  return owners.map((owner) => ({ table, owner, size, index: `idx_${table}_${owner}_size` }));
});

/** Counting reads these alone, and none of the texts. */
export const keptIndexes = keptParts
  .map(({ table, owner, size, index }) => `CREATE INDEX IF NOT EXISTS ${index} ON ${table}(${owner}, ${size});\n`)
  .join('');
