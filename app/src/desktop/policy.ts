import { pathToFileURL } from 'node:url';
import { config } from '../config/index.ts';
import type { DesktopPlatform, DesktopWindow, PageBridge, PopupOptions } from '../platform/DesktopPlatform.ts';
import { messageOf } from '../utils/errors.ts';
import type { Guards } from './guards.ts';
import { reloadWhenGone } from './reloadWhenGone.ts';
import { setDesktopSignedOut } from './signedOut.ts';

/** Pop-ups with a bridge of their own. */
const TOOL_PAGES: Record<string, string> = {
  '/audio-mixer.html': 'Torva Audio Mixer',
  '/music-player.html': 'Torva Music Player',
  '/export-render.html': 'Torva Export / Render',
};
/** Of these one is enough for each address, and it stays until the operator closes it. */
const LASTING = [
  '/audio-mixer.html',
  '/music-player.html',
  '/export-render.html',
  '/ograf-designer.html',
  '/scheduler.html',
  '/studio-planner.html',
];
const OWN_FILES = `${pathToFileURL(config.paths.base).href}/`;
/** What the system may be asked to open. */
const OUTSIDE = ['http:', 'https:', 'mailto:'];

interface Surroundings {
  platform: DesktopPlatform;
  bridge: PageBridge;
  guards: Guards;
  showSignInWindow(): Promise<unknown>;
  /** What ends with the window of a page, by its path. */
  onClosed?: Record<string, () => void>;
}

/** Where the desktop's pages may go, and which windows they may open. */
export type WindowPolicy = Required<Pick<PopupOptions, 'onNavigate' | 'onOpenWindow'>>;

export function createWindowPolicy(around: Surroundings): WindowPolicy {
  const { platform, bridge, guards, showSignInWindow, onClosed = {} } = around;
  /** With the address that each was opened for. */
  const lasting = new Map<DesktopWindow, string>();
  /** Where a window is now: a new drawing has another address once it is saved. */
  const placeOf = ([{ url }, asked]: [DesktopWindow, string]) =>
    (guards.isLocalAppUrl(url) ? url : asked).replace(/#$/, '');
  const openAt = (url: string) => [...lasting].find((one) => placeOf(one) === url.replace(/#$/, ''))?.[0];

  function openOutside(url: string): void {
    if (!URL.canParse(url) || !OUTSIDE.includes(new URL(url).protocol)) return;
    platform.openExternal(url).catch((error) => console.warn(`[Desktop] Could not open ${url}:`, messageOf(error)));
  }

  /** The login page of the local server means: out of here. */
  async function signOut(way: 'navigation' | 'popup'): Promise<void> {
    try {
      setDesktopSignedOut(true);
      await showSignInWindow();
    } catch (error) {
      console.warn(`[Desktop] Failed handling desktop login ${way}:`, messageOf(error));
    }
  }

  function keep(url: string, window: DesktopWindow): void {
    const before = openAt(url);
    if (before) {
      window.destroy(); // a double click opens two
      before.show();
      return;
    }
    lasting.set(window, url);
    reloadWhenGone(window);
    window.once('closed', () => {
      lasting.delete(window);
      onClosed[new URL(url).pathname]?.();
    });
  }

  const isOwnPage = (url: string) => guards.isLocalAppUrl(url) || url.startsWith(OWN_FILES);

  const policy: WindowPolicy = {
    onNavigate(url) {
      if (guards.isLocalLoginUrl(url)) void signOut('navigation');
      else if (isOwnPage(url)) return true;
      else openOutside(url);
      return false;
    },
    onOpenWindow(url) {
      if (guards.isLocalLoginUrl(url)) {
        void signOut('popup');
        return null;
      }
      if (!isOwnPage(url)) {
        openOutside(url);
        return null;
      }
      const pathname = guards.isLocalAppUrl(url) ? new URL(url).pathname : '';
      const title = TOOL_PAGES[pathname];
      const options = title ? { title, bridge, ...policy } : { title: 'Torva Graphics', ...policy };
      if (!LASTING.includes(pathname)) return options;
      const open = openAt(url);
      open?.show();
      return open ? null : { ...options, onOpened: (window) => keep(url, window) };
    },
  };
  return policy;
}
