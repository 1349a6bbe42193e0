/** Runs in a controller before its own scripts: a desktop with a team, whose hosted service keeps all it gets in `hosted`, and answers what is in `answers`. */
export const FAKE_TEAM = `{
  const team = { name: 'Crew', broadcast_token: 'crew_token' };
  window.hosted = [];
  window.answers = {
    getTeamBroadcastInfo: { success: true, team, publicBaseUrl: 'https://torva.test' },
    getNdiStatus: { outputs: {} },
    listNdiSources: [],
  };
  window.torvaDesktop = new Proxy({}, { get: (_, name) => name.startsWith('on') ? () => () => {} : async (told) => {
    if (name === 'sendTeamBroadcastUpdate') window.hosted.push(told);
    return answers[name] ?? { success: true };
  } });
}`;
