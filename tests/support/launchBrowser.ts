import { type Browser, chromium } from 'playwright-core';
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

/** The installed browser, headless and driven by a test. */
export async function launchBrowser(): Promise<Browser> {
  const executablePath = findBrowser();
  if (!executablePath) throw new Error('No browser of the Chromium family is installed');
  const browser = await chromium.launch({
    executablePath,
    timeout: PATIENCE_MS,
    args: [`--disable-features=${WITHOUT}`],
  });
  const newContext = browser.newContext.bind(browser);
  browser.newContext = async (options) => {
    const context = await newContext(options);
    context.setDefaultTimeout(PATIENCE_MS);
    return context;
  };
  return browser;
}
