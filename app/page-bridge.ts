import type { BridgeLink, DesktopEvents, DesktopRequests } from './shared/desktop.ts';
import { outputMembers } from './src/ndi/pageMembers.ts';

/** What the shell's own pages and the controller ask of the desktop. It runs inside the page and holds all it uses. */
function shellMembers(link: BridgeLink) {
  const request =
    <Channel extends keyof DesktopRequests>(channel: Channel) =>
    (...values: Parameters<DesktopRequests[Channel]>) =>
      link.request(channel, ...values);
  const question =
    <Channel extends keyof DesktopRequests>(channel: Channel) =>
    () =>
      link.request(channel);
  const subscription =
    <Channel extends keyof DesktopEvents>(channel: Channel) =>
    (listener: (...values: DesktopEvents[Channel]) => void) =>
      typeof listener === 'function' ? link.on(channel, (...values) => listener(...values)) : () => {};

  return {
    openActionBrowser: request('action-browser:open'),
    setActionBrowserTarget: request('action-browser:target'),
    setActionBrowserPriority: request('action-browser:priority'),
    stopActionBrowser: request('action-browser:stop'),
    getLiveActionBrowserRow: question('action-browser:get-live-row'),
    onLiveActionBrowserRow: subscription('action-browser:live-row'),
    signIn: ({ email, password }: { email: string; password: string }) =>
      link.request('desktop:sign-in', { email, password }),
    getFailedStart: question('desktop:get-failed-start'),
    tryAgain: question('desktop:try-again'),
    getWebsite: question('desktop:get-website'),
    signOut: question('desktop:sign-out'),
    setPassword: (password: string) => link.request('desktop:set-password', String(password ?? '')),
    getAppVersion: question('get-app-version'),
    getSwitcherConnectionState: question('switcher:get-connection-state'),
    publishSwitcherConnectionState: request('switcher:publish-connection-state'),
    onSwitcherConnectionState: subscription('switcher:connection-state'),
    getHardwareActionMode: question('hardware-actions:get-mode'),
    setHardwareActionMode: (live: boolean) => link.request('hardware-actions:set-mode', live === true),
    onHardwareActionMode: subscription('hardware-actions:mode-changed'),
    selectMediaFolder: question('select-media-folder'),
    selectExportFolder: request('export-render:select-folder'),
    openExportFolder: request('export-render:open-folder'),
    getLocalNetworkInfo: question('get-local-network-info'),
    copyText: (text: string) => link.request('copy-text', String(text ?? '')),
    getUpdateState: question('updates:get-state'),
    checkForUpdates: question('updates:check'),
    installUpdate: question('updates:install'),
    onUpdateState: subscription('updates:state'),
    getDiagnosticEntries: question('diagnostics:get-entries'),
    reportDiagnostic: request('diagnostics:report'),
    clearDiagnosticEntries: question('diagnostics:clear'),
    openDiagnosticWindow: question('diagnostics:open-window'),
    setDiagnosticAlwaysOnTop: (enabled: boolean) => link.request('diagnostics:set-always-on-top', enabled === true),
    onDiagnosticEntry: subscription('diagnostics:entry'),
    onDiagnosticEntriesCleared: subscription('diagnostics:entries-cleared'),
    getTeamBroadcastInfo: question('get-team-broadcast-info'),
    sendTeamBroadcastUpdate: request('send-team-broadcast-update'),
    sendTeamStageTimerUpdate: request('send-team-stage-timer-update'),
    playlistSchedulerRequest: request('playlist-scheduler-request'),
    chatRequest: request('chat-request'),
    remoteChatOrigin: '', // no hosted service is built in
    localNetworkHost: null,
    localNetworkPort: null,
    localNetworkOrigin: null,
  };
}

export const pageBridge = { name: 'torvaDesktop', members: [shellMembers, outputMembers] };

/** What the desktop's own pages find as `torvaDesktop`. */
export type DesktopBridge = ReturnType<typeof shellMembers> & ReturnType<typeof outputMembers>;
