/*
 * Recommends the desktop app that suits this computer and finds out whether one is running here.
 * The platform is guessed from what the browser tells, and its card first offers to open an app
 * that may be installed. Meanwhile a picture is requested from each local port; if one loads, the
 * same card is rewritten to say that the app is running.
 */
import { part } from '../page.ts';

type DesktopPlatform = 'mac' | 'windows' | 'other';

/** Where a desktop's server listens: the first port, or one of the next when it is busy. */
const LOCAL_STUDIO_PORTS = [9156, 9157, 9158, 9159, 9160];
/**
 * How long one port may take. The ports are asked at the same time, so the whole search takes
 * about this long at worst, not five times as long.
 */
const PROBE_MS = 900;
const CONTROLLER = 'torva://open/controller';

export const openController = () => location.assign(CONTROLLER);

/** Points at the app for this computer, and offers to open it where it may be installed. */
export async function offerDesktopApp(): Promise<void> {
  const platform = desktopPlatform();
  // An unknown platform gets the mac card recommended, but no offer to open the app.
  const card = document.querySelector<HTMLElement>(`[data-platform=${platform === 'other' ? 'mac' : platform}]`)!;
  card.classList.add('recommended');
  card.querySelector<HTMLElement>('.badge')!.hidden = false;
  // Offered before the ports have answered, so the card is usable during the search.
  if (platform !== 'other') offerToOpen(card, false);

  const isRunning = (await Promise.all(LOCAL_STUDIO_PORTS.map(answersAt))).includes(true);
  if (isRunning && platform !== 'other') offerToOpen(card, true);
  part('desktopNote').textContent = noteFor(platform, isRunning);
}

function desktopPlatform(): DesktopPlatform {
  const { userAgentData, platform, userAgent } = navigator as Navigator & { userAgentData?: { platform: string } };
  // Not every browser has userAgentData, hence the older platform field, and the user agent in any
  // case.
  const words = `${userAgentData?.platform || platform || ''} ${userAgent}`.toLowerCase();
  if (words.includes('mac')) return 'mac';
  return words.includes('win') ? 'windows' : 'other';
}

function offerToOpen(card: HTMLElement, isRunning: boolean): void {
  const find = (selector: string) => card.querySelector<HTMLElement>(selector)!;
  const link = find('.first') as HTMLAnchorElement;
  Object.assign(link, { href: CONTROLLER, target: '_blank', rel: 'noopener' });
  // With this attribute left on, the browser could try to save the link's target instead of
  // opening the app.
  link.removeAttribute('download');
  link.classList.add('go');
  find('.first span').textContent = isRunning ? 'Open Torva Studio' : 'Open installed app';
  find('.first use').setAttribute('href', '#out');
  find('.second').hidden = false;
  find('.status').textContent = isRunning ? 'App running · Ready to open' : 'Installed? Start Torva, then open';
}

/** Whether a desktop on this computer shows its logo there; other requests the browser wouldn't let through. */
function answersAt(port: number): Promise<boolean> {
  return new Promise((resolve) => {
    const logo = new Image();
    // The first outcome counts: a promise that is resolved ignores later calls, such as an error
    // event after the time has run out.
    const settle = (answers: boolean) => {
      clearTimeout(patience);
      resolve(answers);
    };
    const patience = setTimeout(() => {
      // Gives up the pending request.
      logo.src = '';
      settle(false);
    }, PROBE_MS);
    logo.onload = () => settle(true);
    logo.onerror = () => settle(false);
    // The time in the query makes each address new, so a logo in the cache can't pass for a
    // running app. The source is set after both handlers, so neither event is missed.
    logo.src = `http://127.0.0.1:${port}/images/logo.png?torva-probe=${Date.now()}`;
  });
}

function noteFor(platform: DesktopPlatform, isRunning: boolean): string {
  if (platform === 'other') return 'Desktop downloads are available for macOS and Windows.';
  return isRunning
    ? 'Torva Studio is running on this device — use Open to continue locally.'
    : 'Already installed? Start Torva and choose Open. Otherwise download the desktop app.';
}
