/** A team, as one of its members gets it. */
export interface Team {
  id: number;
  name: string;
  role: string;
  broadcast_token?: string;
  member_count?: number;
  live_mode?: boolean;
  is_live_mode?: boolean;
}

const TOKEN = 'activeTeamToken';

/** The token of the active team's broadcast, as this tab knows it; the workspace keeps it in the same place. */
export const activeTeamToken = {
  get: () => sessionStorage.getItem(TOKEN) ?? '',
  set: (token?: string) => (token ? sessionStorage.setItem(TOKEN, token) : sessionStorage.removeItem(TOKEN)),
};
