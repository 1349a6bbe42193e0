/*
 * Starts the desktop program: it opens the platform, makes sure that it runs once, then builds the
 * local server, the NDI and RTMP bridges, the web pages and the windows, and joins them. The parts
 * need each other in a circle, so many get functions that look up a later constant only when
 * called. Such a function must not run before that constant is set. Channels are registered before
 * the first window opens.
 */
import './src/desktop/environment.ts';
import { join } from 'node:path';
import { pageBridge as bridge } from './page-bridge.ts';
import { register as registerActionBrowser } from './src/browser/window.ts';
import { config } from './src/config/index.ts';
import { registerSignIn } from './src/desktop/account.ts';
import { readDesktopSession } from './src/desktop/desktopSession.ts';
import { registerDiagnostics } from './src/desktop/diagnostics/registerDiagnostics.ts';
import { greetInTerminal } from './src/desktop/greetInTerminal.ts';
import { createGuards } from './src/desktop/guards.ts';
import { hostedRequests } from './src/desktop/hosted/hostedRequests.ts';
import { findHostedService } from './src/desktop/hosted/hostedService.ts';
import { registerHostedRelays } from './src/desktop/hosted/registerHostedRelays.ts';
import { LocalServer } from './src/desktop/LocalServer.ts';
import { logStart } from './src/desktop/logStart.ts';
import { capMainLog, logMainError, logMainInfo, logMainWarn } from './src/desktop/mainLog.ts';
import { createWindowPolicy } from './src/desktop/policy.ts';
import { closeInOrder, recordFailures } from './src/desktop/quit.ts';
import { registerShellChannels } from './src/desktop/shellChannels.ts';
import { registerTorvaLinks } from './src/desktop/torvaLinks.ts';
import { registerUpdates } from './src/desktop/updates/registerUpdates.ts';
import { Windows } from './src/desktop/Windows.ts';
import { logWindowLifecycle } from './src/desktop/windowLog.ts';
import { NdiBridge } from './src/ndi/NdiBridge.ts';
import { Platform } from './src/platform/Platform.ts';
import { RtmpBridge } from './src/services/rtmp/RtmpBridge.ts';
import { getNdiHostResourceSnapshot, getNdiSystemProcessSnapshot } from './src/utils/ndi-resource-diagnostics.ts';
import { version } from './src/version.ts';

const platform = await Platform.open(config.paths.data);
const { app } = platform;
// Comes before the server and the bridges are made, so a second start ends without them.
if (!(await app.lockSingleInstance(config.paths.data, process.argv))) {
  console.log('Torva Graphics is running already; its window comes to the front.');
  process.exit(0);
}

capMainLog();
recordFailures(app);
logStart(platform);

/**
 * `ndi`, `hosted` and `webPages` are declared further down: reading them while the server is being
 * constructed would throw, so they are wrapped in functions.
 */
const server = new LocalServer(
  (event) => ndi.handleNdiVideoCommand(event),
  platform.keyStore,
  () => hosted,
  (...pages) => webPages.follow(...pages),
);
/**
 * Asked anew at each call, as is the controller window below, so nobody keeps an old value.
 */
const port = () => server.port;
const controllerWindow = () => windows.controller;
const guards = createGuards({ port, controllerWindow });
const showSignInWindow = () => windows.showSignInWindow();
const policy = createWindowPolicy({
  platform,
  bridge,
  guards,
  showSignInWindow,
  onClosed: { '/audio-mixer.html': () => ndi.closeMicrophones() },
});

const log = { info: logMainInfo, warn: logMainWarn, error: logMainError };
/**
 * What most parts are given; the members of `guards` are spread into it, so a guard with the name
 * of an earlier member would replace it.
 */
const shell = { platform, bridge, log, controllerWindow, ...guards };
const diagnostics = registerDiagnostics({ ...shell, attachWindowLifecycleLogging: logWindowLifecycle });
const ndi = new NdiBridge({
  ...shell,
  ...diagnostics,
  serverPort: port,
  // Reads the session at each call, so a sign-in or sign-out after the start counts.
  renderToken: () => readDesktopSession()?.render_token,
  noteOutputs: (outputs) => server.noteOutputs(outputs),
  hostResourceSnapshot: (processRoles) => getNdiHostResourceSnapshot({ app, processRoles }),
  systemProcessSnapshot: (processRoles) => getNdiSystemProcessSnapshot({ processRoles }),
});
/**
 * Takes `ndi` itself, not a function, and therefore has to come after it.
 */
const rtmp = new RtmpBridge({ ...shell, rtmpSettingsPath: join(config.paths.data, 'rtmp-broadcast.json') }, ndi);
const rehearse = registerShellChannels({ platform, guards, version, port, controllerWindow });
registerUpdates({ ...shell, version });
const webPages = registerActionBrowser({
  ...shell,
  serverPort: port,
  // Without `work` on the server the report is dropped.
  onBegan: (row, shown) => server.work?.pageBegan(row, shown),
  onFailed: (row, says) => server.work?.pageFailed(row, says),
  onLost: (row, says) => server.work?.pageFailed(row, says, { comesBack: true }),
});
rtmp.registerChannels();
ndi.registerChannels();

/**
 * Used twice: for closing in order when the app quits, and by the sign-in.
 */
const running = {
  closeServer: () => server.close(),
  stopRtmpBroadcastService: () => rtmp.stopRtmpBroadcastService(),
  stopNdiService: () => ndi.stopNdiService(),
};
const { isQuitting } = closeInOrder(app, running);
/**
 * Needs `isQuitting` and reads `ndi.previews` at once, so it follows both. Functions above that
 * name `windows` work only from here on.
 */
const windows = new Windows({
  platform,
  bridge,
  server,
  policy,
  isQuitting,
  localOrigins: guards.getAllowedLocalOrigins,
  startOutputs: () => ndi.ensureNdiServiceStarted(),
  previews: ndi.previews,
});

/**
 * Found this late, yet the server can ask for it, since it was given a function.
 */
const hosted = findHostedService(platform);
registerHostedRelays({ ...shell, requests: hostedRequests(hosted, platform.keyStore) });
registerSignIn({
  ...shell,
  ...running,
  hosted,
  endShow: () => {
    server.endShow();
    webPages.close();
    rehearse();
  },
  enter: () => windows.enter(),
  failure: () => windows.failure,
  showSignInWindow,
});
await greetInTerminal({ platform, hosted, server, isQuitting });
// Quitting may have begun during the wait above; then no window is to open any more.
if (!isQuitting()) windows.createWindow();
registerTorvaLinks(platform, () => windows.focusMainWindow());
