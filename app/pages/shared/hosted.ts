import type { DesktopBridge } from '../../page-bridge.ts';
import type { HostedRequest, TeamBroadcastInfo } from '../../shared/desktop.ts';
import { request } from './api.ts';
import { desktop } from './desktop.ts';
import { slowly } from './slowly.ts';

type Hosted = Pick<
  DesktopBridge,
  | 'getTeamBroadcastInfo'
  | 'sendTeamBroadcastUpdate'
  | 'sendTeamStageTimerUpdate'
  | 'playlistSchedulerRequest'
  | 'chatRequest'
>;

/** The desktop gives up after half a minute of silence; a template may take longer. */
const SERVICE_PATIENCE_MS = 120_000;

const ask = <T>({ path, ...asked }: HostedRequest) =>
  request<T>(path.replace('/api/', '/api/hosted/'), { ...asked, timeout: SERVICE_PATIENCE_MS });

const answered = async (data: Promise<unknown>) => ({ success: true as const, data: await data });

/** A service that hangs must not take the show along. */
const relay = (asked: HostedRequest) => answered(slowly(() => ask(asked)));

/** Without locks there is a single lane for all that is slow: the team doesn't wait until a film has arrived. */
const tell = (path: string, body: unknown) =>
  navigator.locks ? relay({ method: 'POST', path, body }) : answered(ask({ method: 'POST', path, body }));

/**
 * Teams, their schedule and chat are on the hosted service, where the desktop is signed in. Its own windows ask by the
 * bridge, pages in a browser by way of their server.
 */
export const hosted: Hosted = desktop ?? {
  getTeamBroadcastInfo: () => ask<TeamBroadcastInfo>({ method: 'GET', path: '/api/team-broadcast' }),
  sendTeamBroadcastUpdate: (update) => tell('/api/update', update),
  sendTeamStageTimerUpdate: (update) => tell('/api/stage-timer/update', update),
  playlistSchedulerRequest: relay,
  chatRequest: relay,
};
