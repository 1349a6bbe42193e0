/*
 * Connects the desktop's message channels to one WebPages instance and checks the sender of each
 * message first. Channels that open, aim, rank or stop pages answer only the controller window,
 * while commands and input come from the toolbar page and reach the browser of the window they
 * were sent from.
 */
import type { DesktopRequests, GuestInput } from '../../shared/desktop.ts';
import type { Answer, Sender } from '../platform/DesktopPlatform.ts';
import { type ActionBrowser, TOOLBAR_PAGE } from './ActionBrowser.ts';
import { type BrowserShell, WebPages } from './WebPages.ts';

const CONTROLLER_PATHS = ['/controller', '/controller/', '/controller.html'];

/** Lets the controller put web pages on the outputs, and the toolbar of their window steer them. */
export function register(shell: BrowserShell): WebPages {
  const pages = new WebPages(shell);
  const { platform } = shell;

  function assertController({ window, url }: Sender): void {
    const isController = window === shell.controllerWindow() && shell.isLocalAppUrl(url);
    // The path is parsed only once the window and the local address match, so new URL never sees
    // an address that isLocalAppUrl turned down.
    if (!isController || !CONTROLLER_PATHS.includes(new URL(url).pathname)) {
      throw new Error('Only the Torva controller can open the Action Browser.');
    }
  }
  const fromController = <Channel extends keyof DesktopRequests>(channel: Channel, answer: Answer<Channel>) =>
    platform.handle(channel, (from, ...values) => {
      // Throws before the answer runs, so a refused request changes nothing.
      assertController(from);
      return answer(...values);
    });
  fromController('action-browser:open', (settings) => pages.open(settings));
  fromController('action-browser:target', (rowKey, target) => pages.aim(rowKey, target));
  fromController('action-browser:priority', (rowKey, priority) => pages.setPriority(rowKey, priority));
  fromController('action-browser:stop', (rowKey) => pages.stop(rowKey));
  fromController('action-browser:get-live-row', () => pages.liveRow);

  const steeredBy = ({ window, url }: Sender): ActionBrowser | null =>
    url === TOOLBAR_PAGE ? pages.browserIn(window) : null;
  platform.handle('action-browser:command', (from, command, value) => {
    const browser = steeredBy(from);
    if (!browser) throw new Error('Unauthorized browser controls.');
    browser.run(command, value);
  });
  // Input from any other sender is dropped silently, whereas a command from one throws.
  platform.listen('action-browser:input', (from, input) => steeredBy(from)?.input(input as GuestInput));
  return pages;
}
