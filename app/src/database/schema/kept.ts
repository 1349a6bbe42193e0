import type { BlockColumns } from '../../repositories/scheduler/SchedulerRepository.ts';

/** A booking's columns, and whether they can hold a text of any length. */
const BOOKING: Record<keyof BlockColumns, boolean> = {
  name: true,
  content_type: true,
  color: true,
  playlist_json: true,
  notes: true,
  production_info_json: true,
  team_roles_json: true,
  studio_plan_json: true,
  date_key: false,
  slot: false,
  start_time: false,
  end_date_key: false,
  end_time: false,
  event_status: false,
  loop: false,
};

/** What accounts and teams can fill with texts of any length: the columns that hold them, and whose rows they are. */
const KEPT = {
  playlists: { texts: [], owners: ['user_id'] },
  playlist_hour_schedules: {
    texts: Object.entries(BOOKING).flatMap(([column, isLong]) => (isLong ? column : [])),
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
  /** What the index is made of, after `CREATE INDEX`. */
  definition: string;
}

/** Programs that make copies of the database may know no newer function for it. */
const bytesOf = (column: string) => `ifnull(length(CAST(${column} AS BLOB)), 0)`;

export const keptParts: Part[] = Object.entries(KEPT).flatMap(([table, { texts, owners }]) => {
  // A rundown knows the size of its rows, which can be thousands.
  const size = texts.length > 0 ? texts.map(bytesOf).join(' + ') : 'bytes';
  return owners.map((owner) => {
    const index = `idx_${table}_${owner}_size`;
    return { table, owner, size, index, definition: `${index} ON ${table}(${owner}, ${size})` };
  });
});

/** Counting reads these alone, and none of the texts. */
export const keptIndexes = keptParts.map(({ definition }) => `CREATE INDEX IF NOT EXISTS ${definition};\n`).join('');
