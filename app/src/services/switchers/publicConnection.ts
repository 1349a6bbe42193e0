/*
 * Makes the form of a connection for pages by taking three named columns out and adding camel-case
 * fields with defaults and real booleans.
 */
import type { ListedConnection, StoredConnection } from '../../repositories/switchers/TricasterConnectionRepository.ts';

/** The only form in which a connection leaves the server: without its credentials. */
export type PublicConnection = ListedConnection &
  Partial<Pick<StoredConnection, 'user_id' | 'team_id'>> & {
    sourceType: string;
    targetDdr: string;
    showOnSwitcher: boolean;
    useTricasterMediaPlayer: boolean;
    useNdiVideo: boolean;
  };

export function publicConnection(connection: ListedConnection & Partial<StoredConnection>): PublicConnection {
  // Columns are removed by name and all others pass through, so a new column that must stay on the
  // server has to be added here.
  const { auth: _secret, chosen_elsewhere: _place, unknown_here: _isUnknown, ...shown } = connection;
  return {
    ...shown,
    sourceType: shown.source_type || 'tricaster',
    targetDdr: shown.target_ddr || 'ddr1',
    showOnSwitcher: Boolean(shown.show_on_switcher),
    useTricasterMediaPlayer: Boolean(shown.use_tricaster_media_player),
    useNdiVideo: Boolean(shown.use_ndi_video),
  };
}
