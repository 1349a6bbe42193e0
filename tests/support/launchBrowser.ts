import { type Browser, type BrowserContext, type CDPSession, chromium } from 'playwright-core';
import { findBrowser } from '../../app/src/platform/browser/findBrowser.ts';
import { PATIENCE_MS } from './patience.ts';

/** What Playwright leaves out, since the last list holds alone, and the suggestions below the address bar. */
const WITHOUT = [
  'AvoidUnnecessaryBeforeUnloadCheckSync',
  'DestroyProfileOnBrowserClose',
  'HttpsUpgrades',
  'HttpsFirstBalancedModeAutoEnable',
  'LensOverlay',
  'MediaRouter',
  'PaintHolding',
  'ThirdPartyStoragePartitioning',
  'AvoidCorsURLLoaderRestartOnRedirect',
  'OptimizationHints',
  'NetworkTimeServiceQuerying',
  'AimEnabled',
  'PreconnectToSearch',
  'WebUIOmniboxPopup', // each window would load two pages for them
  'WebUIOmniboxAimPopup',
];

/** Outputs give up what isn't ready within ten seconds: a busy computer may need longer for any graphic. */
const PATIENT_OUTPUTS = `if (/^\\/(render)?[12]\\b/.test(location.pathname)) {
  const begin = setTimeout;
  window.setTimeout = (end, ms, ...given) => begin(end, ms < 10_000 ? ms : ${PATIENCE_MS}, ...given);
}`;

/** The installed browser, headless and driven by a test. */
export async function launchBrowser(...switches: string[]): Promise<Browser> {
  const executablePath = findBrowser();
  if (!executablePath) throw new Error('No browser of the Chromium family is installed');
  const browser = await chromium.launch({
    executablePath,
    timeout: PATIENCE_MS,
    args: [`--disable-features=${WITHOUT}`, ...switches],
  });
  const session = await browser.newBrowserCDPSession();
  const newContext = browser.newContext.bind(browser);
  browser.newContext = async (options) => {
    const context = await newContext(options);
    context.setDefaultTimeout(PATIENCE_MS);
    await context.addInitScript(PATIENT_OUTPUTS);
    openInWindows(context, session);
    return context;
  };
  return browser;
}

/** Every page gets a window of its own. A tab behind another one paints once a second. */
function openInWindows(context: BrowserContext, browser: CDPSession): void {
  const openTab = context.newPage.bind(context);
  let browserContextId: string | undefined;
  const open = async () => {
    if (browserContextId) {
      const target = { url: 'about:blank', newWindow: true, browserContextId };
      const [page] = await Promise.all([context.waitForEvent('page'), browser.send('Target.createTarget', target)]);
      return page;
    }
    const page = await openTab();
    const session = await context.newCDPSession(page);
    browserContextId = (await session.send('Target.getTargetInfo')).targetInfo.browserContextId;
    await session.detach();
    return page;
  };
  // One after the other, or a page would be taken for another one.
  let last: Promise<unknown> = Promise.resolve();
  context.newPage = () => {
    const page = last.then(open);
    last = page.catch(() => {});
    return page;
  };
}
