import type { DesktopPlatform } from '../../platform/DesktopPlatform.ts';
import { type HostedRequests, refused } from './hostedRequests.ts';

interface HostedShell {
  readonly platform: Pick<DesktopPlatform, 'handle'>;
  readonly requests: HostedRequests;
  isLocalAppUrl(url: string): boolean;
}

/** Takes what the desktop's windows ask to the hosted service; browsers ask by way of the server. */
export function registerHostedRelays({ platform, requests, isLocalAppUrl }: HostedShell): void {
  const relay = (channel: string, answer: (payload: unknown) => Promise<object>) =>
    platform.handle(channel, (from, payload) =>
      isLocalAppUrl(from.url)
        ? answer(payload)
        : refused('This action is only available to the local Torva controller.'),
    );
  relay('get-team-broadcast-info', requests.findTeam);
  relay('send-team-broadcast-update', requests.updateTeam);
  relay('send-team-stage-timer-update', requests.updateTeamStage);
  relay('playlist-scheduler-request', requests.schedule);
  relay('chat-request', requests.chat);
}
