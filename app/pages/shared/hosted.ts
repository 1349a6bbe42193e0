import { request } from './api.ts';
import { type DesktopBridge, desktop, type HostedRequest, type TeamBroadcastInfo } from './desktop.ts';

type Hosted = Pick<
  DesktopBridge,
  | 'getTeamBroadcastInfo'
  | 'sendTeamBroadcastUpdate'
  | 'sendTeamStageTimerUpdate'
  | 'playlistSchedulerRequest'
  | 'chatRequest'
>;

/** The desktop gives up after half a minute of silence; a template may take longer. */
const PATIENCE_MS = 120_000;

const ask = <T>({ path, ...asked }: HostedRequest) =>
  request<T>(path.replace('/api/', '/api/hosted/'), { ...asked, timeout: PATIENCE_MS });

const relay = async (asked: HostedRequest) => ({ success: true as const, data: await ask<unknown>(asked) });

/**
 * Teams, their schedule and chat are on the hosted service, where the desktop is signed in. Its own windows ask by the
 * bridge, pages in a browser by way of their server.
 */
export const hosted: Hosted = desktop ?? {
  getTeamBroadcastInfo: () => ask<TeamBroadcastInfo>({ method: 'GET', path: '/api/team-broadcast' }),
  sendTeamBroadcastUpdate: (body) => relay({ method: 'POST', path: '/api/update', body }),
  sendTeamStageTimerUpdate: (body) => relay({ method: 'POST', path: '/api/stage-timer/update', body }),
  playlistSchedulerRequest: relay,
  chatRequest: relay,
};
