/*
 * Connects one updater to the app's pages: state changes go out to every open window, and three
 * requests come in. Reading the state and checking are open to any page that can send the request,
 * while installing first has to pass the controller assertion.
 */
import type { DesktopPlatform, Sender } from '../../platform/DesktopPlatform.ts';
import { isInstalledBuild } from '../startRecovery.ts';
import { DesktopUpdater } from './DesktopUpdater.ts';

interface UpdatesShell {
  readonly platform: DesktopPlatform;
  readonly version: string;
  /** Throws unless the page is the controller. */
  assertTrustedLocalControllerIpc(from: Sender): void;
}

/** Lets pages follow updates, and the controller install one. */
export function registerUpdates({ platform, version, assertTrustedLocalControllerIpc }: UpdatesShell): void {
  const updater = new DesktopUpdater({
    app: {
      version,
      isPackaged: isInstalledBuild,
      executable: process.execPath,
      quit: () => platform.app.quit(),
    },
    emit: (state) => {
      for (const window of platform.windows()) window.send('updates:state', state);
    },
  });
  platform.handle('updates:get-state', () => updater.getState());
  platform.handle('updates:check', () => updater.check());
  platform.handle('updates:install', (from) => {
    // It has to come before the updater is called: its throw is what keeps other pages from
    // starting a download and ending the app.
    assertTrustedLocalControllerIpc(from);
    return updater.downloadAndInstall();
  });
}
