/*
 * Describes the object through which pages talk to the desktop. Three functions each take a link
 * and return a group of members: some send a request on a named channel, others listen to one. The
 * shell's group is written here, the groups for outputs and pictures come from their own modules,
 * and the type at the end joins the results of all three, so pages are checked against what the
 * functions really return.
 */
import type { BridgeLink, DesktopRequests } from './shared/desktop.ts';
import { outputMembers } from './src/ndi/pageMembers.ts';
import { pictureMembers } from './src/ndi/pictures/pictureMembers.ts';

/** What the shell's own pages and the controller ask of the desktop. It runs inside the page and holds all it uses. */
function shellMembers(link: BridgeLink) {
  // Makes a member without parameters: whatever a caller hands over, such as the click event of a
  // button, isn't sent. The channel's name is checked against DesktopRequests.
  const question =
    <Channel extends keyof DesktopRequests>(channel: Channel) =>
    () =>
      link.request(channel);

  return {
    openActionBrowser: link.asking('action-browser:open'),
    setActionBrowserTarget: link.asking('action-browser:target'),
    setActionBrowserPriority: link.asking('action-browser:priority'),
    stopActionBrowser: link.asking('action-browser:stop'),
    getLiveActionBrowserRow: question('action-browser:get-live-row'),
    onLiveActionBrowserRow: link.hearing('action-browser:live-row'),
    // Picks out the two fields, so anything else in the object stays in the page. Calling it
    // without an object throws.
    signIn: ({ email, password }: { email: string; password: string }) =>
      link.request('desktop:sign-in', { email, password }),
    getFailedStart: question('desktop:get-failed-start'),
    tryAgain: question('desktop:try-again'),
    getWebsite: question('desktop:get-website'),
    signOut: question('desktop:sign-out'),
    // Null and undefined become an empty text, a number its digits: the other side gets a string
    // in any case.
    setPassword: (password: string) => link.request('desktop:set-password', String(password ?? '')),
    getAppVersion: question('get-app-version'),
    getSwitcherConnectionState: question('switcher:get-connection-state'),
    publishSwitcherConnectionState: link.asking('switcher:publish-connection-state'),
    onSwitcherConnectionState: link.hearing('switcher:connection-state'),
    getHardwareActionMode: question('hardware-actions:get-mode'),
    // Only `true` itself switches to live; 1, 'true' or nothing at all is sent as false.
    setHardwareActionMode: (live: boolean) => link.request('hardware-actions:set-mode', live === true),
    onHardwareActionMode: link.hearing('hardware-actions:mode-changed'),
    selectMediaFolder: question('select-media-folder'),
    selectExportFolder: link.asking('export-render:select-folder'),
    openExportFolder: link.asking('export-render:open-folder'),
    getLocalNetworkInfo: question('get-local-network-info'),
    copyText: (text: string) => link.request('copy-text', String(text ?? '')),
    getUpdateState: question('updates:get-state'),
    checkForUpdates: question('updates:check'),
    installUpdate: question('updates:install'),
    onUpdateState: link.hearing('updates:state'),
    getDiagnosticEntries: question('diagnostics:get-entries'),
    reportDiagnostic: link.asking('diagnostics:report'),
    clearDiagnosticEntries: question('diagnostics:clear'),
    openDiagnosticWindow: question('diagnostics:open-window'),
    // As with the hardware actions, anything but `true` counts as off.
    setDiagnosticAlwaysOnTop: (enabled: boolean) => link.request('diagnostics:set-always-on-top', enabled === true),
    onDiagnosticEntry: link.hearing('diagnostics:entry'),
    onDiagnosticEntriesCleared: link.hearing('diagnostics:entries-cleared'),
    getTeamBroadcastInfo: question('get-team-broadcast-info'),
    sendTeamBroadcastUpdate: link.asking('send-team-broadcast-update'),
    sendTeamStageTimerUpdate: link.asking('send-team-stage-timer-update'),
    playlistSchedulerRequest: link.asking('playlist-scheduler-request'),
    chatRequest: link.asking('chat-request'),
    remoteChatOrigin: '', // no hosted service is built in
    localNetworkHost: null,
    localNetworkPort: null,
    localNetworkOrigin: null,
  };
}

/**
 * The functions are listed, not called: they need a link first. Since they run inside the page, a
 * member that used an import or a constant of this module wouldn't find it there.
 */
export const pageBridge = { name: 'torvaDesktop', members: [shellMembers, outputMembers, pictureMembers] };

/** What the desktop's own pages find as `torvaDesktop`. */
export type DesktopBridge = ReturnType<typeof shellMembers> &
  ReturnType<typeof outputMembers> &
  ReturnType<typeof pictureMembers>;
