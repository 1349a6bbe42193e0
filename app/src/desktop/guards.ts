import { isSoundPage } from '../ndi/soundPages.ts';
import type { DesktopWindow, Sender } from '../platform/DesktopPlatform.ts';
import { ServiceError } from '../utils/errors.ts';
import { getLocalNetworkHost } from './localNetwork.ts';

const EXPORT_PAGES = ['/export-render.html'];
const LOGIN_PAGES = ['/login', '/website/login'];

interface Surroundings {
  /** Of the server in this process. */
  port(): number;
  controllerWindow(): DesktopWindow | null;
}

const originOf = (url: string) => (URL.canParse(url) ? new URL(url).origin : null);

/** Decides by window and address which pages may ask for what. */
export function createGuards({ port, controllerWindow }: Surroundings) {
  // Worked out at each call, so a changed port or LAN address counts at once.
  const getAllowedLocalOrigins = () =>
    ['localhost', '127.0.0.1', getLocalNetworkHost()].flatMap((host) => originOf(`http://${host}:${port()}`) ?? []);

  const isLocalAppUrl = (url: string) => getAllowedLocalOrigins().includes(originOf(url) ?? '');

  // The order matters: new URL() throws on text that is no address, and the first check has ruled
  // that out. Queries are ignored, as only the path is compared.
  const isLocalPage = (url: string, pages: string[]) => isLocalAppUrl(url) && pages.includes(new URL(url).pathname);
  const isController = ({ window, url }: Sender) => window === controllerWindow() && isLocalAppUrl(url);

  const guard = (trusts: (from: Sender) => boolean, message: string, code: string) => (from: Sender) => {
    // A destroyed window is refused before its address is considered.
    if (from.window.destroyed || !trusts(from)) throw new ServiceError(message, { code });
  };

  return {
    getAllowedLocalOrigins,
    isLocalAppUrl,
    isLocalLoginUrl: (url: string) => isLocalPage(url, LOGIN_PAGES),
    assertTrustedLocalControllerIpc: guard(
      isController,
      'This action is only available to the local Torva controller.',
      'TORVA_UNTRUSTED_IPC',
    ),
    assertTrustedNdiIpc: guard(
      (from) => isController(from) || (isLocalAppUrl(from.url) && isSoundPage(from.url)),
      'NDI controls are only available to the local Torva controller.',
      'NDI_UNTRUSTED_IPC',
    ),
    assertTrustedExportRendererIpc: guard(
      (from) => isController(from) || isLocalPage(from.url, EXPORT_PAGES),
      'Export controls are only available to the local Torva controller.',
      'TORVA_UNTRUSTED_EXPORT_IPC',
    ),
  };
}

export type Guards = ReturnType<typeof createGuards>;
