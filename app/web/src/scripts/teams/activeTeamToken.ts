const KEPT = 'activeTeamToken';

/** The token of the active team's broadcast, as this tab knows it: for the workspace and the dashboard app. */
export const activeTeamToken = {
  get: () => sessionStorage.getItem(KEPT) ?? '',
  set: (token?: string) => (token ? sessionStorage.setItem(KEPT, token) : sessionStorage.removeItem(KEPT)),
};
