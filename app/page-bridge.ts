import { outputMembers } from './src/ndi/pageMembers.ts';
import type { BridgeLink, PageBridge } from './src/platform/DesktopPlatform.ts';

/** What the shell's own pages and the controller ask of the desktop. It runs inside the page and holds all it uses. */
function shellMembers(link: BridgeLink): object {
  const request =
    (channel: string) =>
    (...values: unknown[]) =>
      link.request(channel, ...values);
  const question = (channel: string) => () => link.request(channel);
  const subscription = (channel: string) => (listener: (payload: unknown) => void) =>
    typeof listener === 'function' ? link.on(channel, (payload) => listener(payload)) : () => {};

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
    setPassword: (password: unknown) => link.request('desktop:set-password', String(password ?? '')),
    getAppVersion: question('get-app-version'),
    getSwitcherConnectionState: question('switcher:get-connection-state'),
    publishSwitcherConnectionState: request('switcher:publish-connection-state'),
    onSwitcherConnectionState: subscription('switcher:connection-state'),
    getHardwareActionMode: question('hardware-actions:get-mode'),
    setHardwareActionMode: (live: unknown) => link.request('hardware-actions:set-mode', live === true),
    onHardwareActionMode: subscription('hardware-actions:mode-changed'),
    selectMediaFolder: question('select-media-folder'),
    selectExportFolder: request('export-render:select-folder'),
    openExportFolder: request('export-render:open-folder'),
    getLocalNetworkInfo: question('get-local-network-info'),
    copyText: (text: unknown) => link.request('copy-text', String(text ?? '')),
    getUpdateState: question('updates:get-state'),
    checkForUpdates: question('updates:check'),
    installUpdate: question('updates:install'),
    onUpdateState: subscription('updates:state'),
    getDiagnosticEntries: question('diagnostics:get-entries'),
    reportDiagnostic: request('diagnostics:report'),
    clearDiagnosticEntries: question('diagnostics:clear'),
    openDiagnosticWindow: question('diagnostics:open-window'),
    setDiagnosticAlwaysOnTop: (enabled: unknown) => link.request('diagnostics:set-always-on-top', enabled === true),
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

export const pageBridge: PageBridge = { name: 'torvaDesktop', members: [shellMembers, outputMembers] };
