import { type Browser, chromium } from 'playwright-core';
import { findBrowser } from '../../app/src/platform/browser/findBrowser.ts';

/** The installed browser, headless and driven by a test. */
export function launchBrowser(): Promise<Browser> {
  const executablePath = findBrowser();
  if (!executablePath) throw new Error('No browser of the Chromium family is installed');
  return chromium.launch({ executablePath });
}
