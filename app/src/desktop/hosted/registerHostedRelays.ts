/*
 * Connects the desktop's message channels to the functions that talk to the hosted service. Every
 * channel passes the same check of the sender's address first, and a sender from elsewhere gets a
 * refusal as its answer instead of an exception.
 */
import type { Refused } from '../../../shared/desktop.ts';
import type { DesktopPlatform, Sender } from '../../platform/DesktopPlatform.ts';
import { type HostedRequests, refused } from './hostedRequests.ts';

interface HostedShell {
  readonly platform: Pick<DesktopPlatform, 'handle'>;
  readonly requests: HostedRequests;
  isLocalAppUrl(url: string): boolean;
}

/** Takes what the desktop's windows ask to the hosted service; browsers ask by way of the server. */
export function registerHostedRelays({ platform, requests, isLocalAppUrl }: HostedShell): void {
  // The address is looked at on each call, not at registration, so a window that has since moved
  // to another page is judged by where it is now.
  const locally =
    <Values extends unknown[], Given>(answer: (...values: Values) => Given) =>
    (from: Sender, ...values: Values): Given | Refused =>
      isLocalAppUrl(from.url)
        ? answer(...values)
        : refused('This action is only available to the local Torva controller.');
  platform.handle('get-team-broadcast-info', locally(requests.findTeam));
  platform.handle('send-team-broadcast-update', locally(requests.updateTeam));
  platform.handle('send-team-stage-timer-update', locally(requests.updateTeamStage));
  platform.handle('playlist-scheduler-request', locally(requests.schedule));
  platform.handle('chat-request', locally(requests.chat));
}
